/*
 * Asks the user to permit or refuse one call. The request is turned into preview blocks, shown
 * above the buttons, and the chosen button reports the answer through `onResponse`. A timer that
 * starts with the form holds back both permitting buttons, while refusing works at once. The form
 * keeps no record of an answer, so the parent has to remove it after a response.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { MarkedText } from '@zorva-agent/ui/ui/marked-text.tsx';
import { Check, RefreshCw, Shield, X } from 'lucide-react';
import { useEffect, useId, useMemo, useState, type KeyboardEvent } from 'react';
import { Button } from '@/components/ui/button.tsx';
import type { BasePermissionRequest } from '../../../../shared/types.ts';
import { AnswerBar } from './answer-bar.tsx';
import { previewCall } from './call-preview.ts';
import { PermissionPreview } from './permission-preview.tsx';

export interface PermissionResponse {
  type: 'permission';
  allowed: boolean;
  /**
   * True only together with `allowed`: a refusal sends false for both.
   */
  alwaysAllow: boolean;
}

interface PermissionRequestProps {
  request: BasePermissionRequest;
  onResponse(response: PermissionResponse): void;
  /**
   * Leaves out the border, the rounded corners and the shadow. The background colour stays.
   */
  unstyled?: boolean;
}

/**
 * The user can permit the call only after this time, because an earlier click was probably meant for something that was
 * in the same place before.
 */
const READING_TIME_MS = 500;

/** The form for a permission request. Use the request's id as its React key, so that each request gets a new form. */
export function PermissionRequest({ request, onResponse, unstyled = false }: PermissionRequestProps) {
  // Becomes true once and is never set back. A form that was reused for another request would skip
  // the waiting time, which is why the key matters.
  const [wasSeen, setWasSeen] = useState(false);
  // Links the "always" button to the note about its validity, so that screen readers announce the
  // note with the button.
  const noteId = useId();
  // Computed again only for a new request object, not when the timer changes the state.
  const blocks = useMemo(() => previewCall(request), [request]);

  useEffect(() => {
    const timer = setTimeout(() => setWasSeen(true), READING_TIME_MS);
    // Stops the timer if the form disappears before the time is over.
    return () => clearTimeout(timer);
  }, []);

  // The properties that both permitting buttons share. `aria-disabled` only announces and styles
  // the state: unlike `disabled`, it lets the button keep the focus, but clicks still arrive and
  // the handler has to reject them.
  const yes = (alwaysAllow: boolean) => ({
    'aria-disabled': !wasSeen,
    // A click that comes too early is dropped, not carried out later, so the user has to click
    // again.
    onClick: () => wasSeen && onResponse({ type: 'permission', allowed: true, alwaysAllow }),
    // A key that is held down repeats its event, and a held Enter would click as soon as the
    // waiting time ends. Repeats are therefore cancelled, except for Tab, which must still be able
    // to move the focus away.
    onKeyDown: (event: KeyboardEvent) => event.repeat && event.key !== 'Tab' && event.preventDefault(),
  });

  return (
    <section
      aria-label="権限が必要です"
      className={cn('bg-info/5', !unstyled && 'overflow-hidden rounded-[8px] border border-info/30 shadow-middle')}
    >
      <div className="space-y-2.5 p-4">
        <div role="alert" className="flex gap-2.5">
          <Shield className="mt-0.5 size-4 shrink-0 text-info" />
          <div className="min-w-0">
            <p className="truncate text-sm font-medium">
              権限が必要です
              <span className="ml-2 text-xs font-normal text-muted-foreground">
                (<MarkedText text={request.toolName} />)
              </span>
            </p>
            <p className="truncate text-xs text-muted-foreground">
              <MarkedText text={request.description} />
            </p>
          </div>
        </div>
        {blocks.length > 0 && <PermissionPreview blocks={blocks} />}
      </div>
      <AnswerBar note={!request.isOnceOnly && <AlwaysNote id={noteId} covers={request.covers} />}>
        <Button type="button" size="sm" className="transition-all aria-disabled:opacity-50" {...yes(false)}>
          <Check className="size-3.5" />
          許可
        </Button>
        {!request.isOnceOnly && (
          <Button
            type="button"
            size="sm"
            variant="ghost"
            aria-describedby={noteId}
            className="border border-foreground/10 transition-all aria-disabled:opacity-50"
            {...yes(true)}
          >
            <RefreshCw className="size-3.5" />
            常に許可
          </Button>
        )}
        <Button
          type="button"
          size="sm"
          variant="ghost"
          className="border border-dashed border-destructive/50 text-destructive-text hover:bg-destructive/10"
          onClick={() => onResponse({ type: 'permission', allowed: false, alwaysAllow: false })}
        >
          <X className="size-3.5" />
          拒否
        </Button>
      </AnswerBar>
    </section>
  );
}

/** Says how long the answer "always allow" is valid, and which later commands it permits. */
function AlwaysNote({ id, covers = [] }: { id: string; covers?: readonly string[] }) {
  // Without entries in `covers`, only the sentence about the session is shown. A request that can
  // be permitted only once gets neither this note nor the button it describes.
  return (
    <div id={id}>
      「常に許可」はこのセッション中のみ有効です
      {covers.length > 0 && (
        <div className="focus-ring flex max-h-16 flex-wrap gap-1 overflow-y-auto rounded-xs">
          次で始まる操作も許可します:
          {covers.map((entry) => (
            <code key={entry} className="rounded-xs bg-foreground/5 px-1 wrap-anywhere whitespace-pre-wrap">
              <MarkedText text={entry} />
            </code>
          ))}
        </div>
      )}
    </div>
  );
}
