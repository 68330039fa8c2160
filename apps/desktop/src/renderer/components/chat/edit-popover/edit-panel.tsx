/*
 * Draws an open edit popover as a small chat in a panel that can be moved and resized. A submitted
 * text goes to `send`, which creates the session at the first message. For an inline edit, the new
 * session id then comes back, and the chat and the processing state follow it. While the agent
 * works, a backdrop covers the window, and Escape, a press outside or a loss of focus no longer
 * closes the popover.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useAtomValue } from 'jotai';
import { GripHorizontal } from 'lucide-react';
import { Popover as Primitive } from 'radix-ui';
import { useEffect, useLayoutEffect, useRef, type ComponentProps } from 'react';
import { createPortal } from 'react-dom';
import { setDraftText } from '@/atoms/drafts.ts';
import { stopSession } from '@/atoms/session-commands.ts';
import { sessionMetaAtomFamily } from '@/atoms/sessions.ts';
import { InputContainer } from '@/components/input/input-container.tsx';
import type { RichTextInputHandle } from '@/components/input/rich-text-input.tsx';
import { useEscapeInterrupt } from '@/context/escape-interrupt.tsx';
import { openFileExternal } from '@/hooks/useLinkInterceptor.ts';
import { ChatDisplay } from '../chat-display.tsx';
import type { SecondaryAction } from './edit-contexts.ts';
import { editPlaceholder } from './edit-placeholder.ts';
import { useEditSession, type EditSessionOptions } from './use-edit-session.ts';
import { useFloatingPanel } from './use-floating-panel.ts';

export interface EditPanelOptions
  extends EditSessionOptions, Pick<ComponentProps<typeof Primitive.Content>, 'side' | 'align'> {
  example?: string;
  overridePlaceholder?: string;
  secondaryAction?: SecondaryAction;
  /** The initial text of the field. */
  defaultValue?: string;
  width?: number;
}

/** The content of an open edit popover. */
export function EditPanel(props: EditPanelOptions & { draftId: string; onClose(): void }) {
  const { context, draftId, defaultValue, secondaryAction, width, side = 'bottom', align = 'end', onClose } = props;
  const { sessionId, send } = useEditSession(props, onClose);
  // Before the first message, and throughout an edit that gets its own session, the id belongs to
  // no session, so this stays false.
  const isProcessing = useAtomValue(sessionMetaAtomFamily(sessionId))?.isProcessing ?? false;
  const { handleEscapePress } = useEscapeInterrupt();
  const { panel, firstSize, size, offset, gripProps, cornerProps } = useFloatingPanel(width || 400);
  const field = useRef<RichTextInputHandle>(null);

  // A default text replaces the draft stored under this id, while an empty or absent one leaves
  // the unsent text of the last opening. As a layout effect, it runs before the browser paints.
  useLayoutEffect(() => {
    if (defaultValue) setDraftText(draftId, defaultValue);
  }, [draftId, defaultValue]);

  // Returns the focus to the field when the agent has finished, so that the user can go on typing.
  useEffect(() => {
    if (!isProcessing) field.current?.focus();
  }, [isProcessing]);

  // Escape has three outcomes. During text composition it belongs to the input method, so the
  // popover must stay open. When idle, the event passes, and Radix closes the popover. While the
  // agent works, the popover stays, and the session stops if `handleEscapePress` returns true.
  function handleEscape(event: KeyboardEvent) {
    if (isComposing(event)) return event.preventDefault();
    if (!isProcessing) return;
    event.preventDefault();
    // `repeat` is tested first, so a key that is held down does not count as further presses.
    if (!event.repeat && handleEscapePress()) stopSession(sessionId);
  }

  // Keeps the popover open while the agent works. The result of `handleEscapePress` is not used,
  // so this press does not itself stop the session.
  function handlePressOutside(event: Event) {
    if (!isProcessing) return;
    event.preventDefault();
    handleEscapePress();
  }

  return (
    <>
      {createPortal(
        <div
          className={cn(
            'fixed inset-0 z-panel bg-black/5 transition-opacity duration-500 ease-in-out',
            isProcessing ? 'pointer-events-auto' : 'pointer-events-none opacity-0',
          )}
        />,
        document.body,
      )}
      <Primitive.Portal>
        <Primitive.Content
          aria-label={context.label}
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={20}
          sticky="always"
          onOpenAutoFocus={(event) => {
            // Otherwise, Radix would focus the first element that can take it, which may be the
            // button that opens the file.
            event.preventDefault();
            field.current?.focus();
          }}
          onEscapeKeyDown={handleEscape}
          onPointerDownOutside={handlePressOutside}
          onFocusOutside={(event) => isProcessing && event.preventDefault()}
          // This outer element only gives the panel its first position. The user resizes the inner element, because the
          // outer one would grow away from the trigger and not towards the pointer.
          style={{ ...firstSize, pointerEvents: 'none' }}
          className="relative z-dropdown outline-none"
        >
          <div ref={panel} style={{ ...size, left: offset.x, top: offset.y }} className="pointer-events-auto absolute">
            <div className="flex size-full flex-col overflow-hidden rounded-[16px] bg-popover-solid shadow-modal-small">
              <div
                {...gripProps}
                className="flex h-8 shrink-0 cursor-grab touch-none items-center justify-center text-muted-foreground/60 active:cursor-grabbing"
              >
                <GripHorizontal className="size-[16px]" />
              </div>
              {secondaryAction && !isProcessing && <OpenFileButton {...secondaryAction} />}
              <ChatDisplay sessionId={sessionId} compactMode>
                <InputContainer
                  compactMode
                  draftId={draftId}
                  textareaRef={field}
                  placeholder={editPlaceholder(props)}
                  isProcessing={isProcessing}
                  onSubmit={send}
                  onStop={() => stopSession(sessionId)}
                />
              </ChatDisplay>
            </div>
            <div
              {...cornerProps}
              className="absolute -right-[8px] -bottom-[8px] size-[24px] cursor-nwse-resize touch-none"
            />
          </div>
        </Primitive.Content>
      </Primitive.Portal>
    </>
  );
}

/**
 * Lies over the grip's row but outside the grip element, so pressing it does not start a move.
 */
function OpenFileButton({ label, filePath }: SecondaryAction) {
  return (
    <button
      type="button"
      title={filePath}
      onClick={() => openFileExternal(filePath)}
      className="focus-ring absolute top-1.5 right-2 rounded-md px-2 py-0.5 text-xs text-muted-foreground transition-colors select-none hover:bg-foreground/5 hover:text-foreground"
    >
      {label}
    </button>
  );
}
