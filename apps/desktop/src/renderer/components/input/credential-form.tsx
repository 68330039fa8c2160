/*
 * Asks the user for the credentials of one request and reports either the answer or a
 * cancellation. The request determines the fields, and the typed texts are matched to them by
 * index. Each change goes to the component's state and to a map outside it, from which a newly
 * mounted form starts. Both ways out pass through `respond`, which clears the map entry before it
 * calls the parent.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { Check, Eye, EyeOff, Key, Lock, User, X } from 'lucide-react';
import { useId, useState, type KeyboardEvent, type ReactNode, type SyntheticEvent } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import { Label } from '@/components/ui/label.tsx';
import type { CredentialResponse } from '../../../shared/types.ts';
import { AnswerBar } from './requests/answer-bar.tsx';
import { credentialAnswer, credentialFields, type CredentialQuestion } from './requests/credential-fields.ts';

interface CredentialFormProps {
  /**
   * Without a `requestId`, the texts are kept under an ID that belongs to the mounted form, so
   * finding them again after a remount depends on this field.
   */
  request: CredentialQuestion & { requestId?: string; hint?: string; sourceUrl?: string };
  onResponse(response: CredentialResponse): void;
  isSubmitting?: boolean;
  autoFocus?: boolean;
  className?: string;
  /** Shown above the fields. */
  children?: ReactNode;
}

/**
 * Has an entry for each kind of field. Only `username` is treated as readable text further down;
 * the other kinds are masked.
 */
const ICONS = { username: User, password: Lock, value: Key, header: Key };

/**
 * The texts that the user has typed, for each request. They are kept outside the component, because the form disappears
 * while the user looks at another session. They are never stored on the disk, because they can be secrets.
 */
const unsentTexts = new Map<string, readonly string[]>();

export function CredentialForm(props: CredentialFormProps) {
  const { request, onResponse, isSubmitting = false, autoFocus = true, className, children } = props;
  const formId = useId();
  const requestId = request.requestId ?? formId;
  // The initializer runs only on mount. A parent that switches to another request must mount a new
  // form, for example with a different `key`, to load that request's texts.
  const [texts, setTexts] = useState(() => unsentTexts.get(requestId) ?? []);
  // One switch for the whole form: the eye button in one field reveals or hides all secret fields.
  const [areSecretsShown, setAreSecretsShown] = useState(false);
  const fields = credentialFields(request);
  // Recomputed from the current texts on each render. While it is falsy, the Save button is
  // disabled and `submit` sends nothing.
  const answer = credentialAnswer(request, texts);
  const cancel = () => respond({ type: 'credential', cancelled: true });

  // Takes the texts of all fields, not just the changed one. If "ab" is typed into the second of
  // two untouched fields, `typed` is ["", "ab"], so the indexes still match the fields.
  function change(typed: readonly string[]) {
    setTexts(typed);
    unsentTexts.set(requestId, typed);
  }

  // Deletes the kept texts before calling the parent, so a secret does not stay in the map even if
  // `onResponse` throws. This applies to cancelling too.
  function respond(response: CredentialResponse) {
    unsentTexts.delete(requestId);
    onResponse(response);
  }

  function submit(event: SyntheticEvent) {
    // Must run even when there is no answer to send, because otherwise the browser would post the
    // form to its `action` address. For an Enter key it also stops the browser's own submit, which
    // would call this function a second time.
    event.preventDefault();
    if (answer && !isSubmitting) respond(answer);
  }

  function handleKeyDown(event: KeyboardEvent) {
    // While an input method is composing text, Enter confirms the conversion and Escape discards
    // it, so neither may send or cancel the form.
    if (isComposing(event)) return;
    if (event.key === 'Enter') submit(event);
    if (event.key === 'Escape') cancel();
  }

  return (
    // This address only helps password managers to find the login. The form is never sent to the address.
    <form action={request.sourceUrl} method="post" onSubmit={submit} className={cn('flex flex-col', className)}>
      <div className="space-y-3 p-4">
        {children}
        {fields.map(({ kind, label, note, ...field }, index) => {
          // Combines the form's ID with the index, so each label points to its own input even when
          // several forms are on the page.
          const id = `${formId}-${index}`;
          const Icon = ICONS[kind];
          const isSecret = kind !== 'username';
          return (
            <div key={id} className="space-y-1.5">
              <Label htmlFor={id} className="text-xs">
                {label}
                {note && <span className="font-normal text-muted-foreground"> ({note})</span>}
              </Label>
              <div className="relative">
                <Icon className="pointer-events-none absolute top-1/2 left-3 size-3.5 -translate-y-1/2 text-muted-foreground" />
                <Input
                  {...field}
                  id={id}
                  type={isSecret && !areSecretsShown ? 'password' : 'text'}
                  value={texts[index] ?? ''}
                  onChange={({ target }) =>
                    change(fields.map((_, at) => (at === index ? target.value : (texts[at] ?? ''))))
                  }
                  onKeyDown={handleKeyDown}
                  autoFocus={autoFocus && index === 0}
                  disabled={isSubmitting}
                  spellCheck={false}
                  className="px-9"
                />
                {isSecret && (
                  <button
                    type="button"
                    tabIndex={-1}
                    aria-label={areSecretsShown ? '入力内容を隠す' : '入力内容を表示'}
                    onClick={() => setAreSecretsShown(!areSecretsShown)}
                    className="absolute top-1/2 right-3 -translate-y-1/2 text-muted-foreground hover:text-foreground"
                  >
                    {areSecretsShown ? <EyeOff className="size-3.5" /> : <Eye className="size-3.5" />}
                  </button>
                )}
              </div>
            </div>
          );
        })}
        {request.hint && <p className="text-[11px] text-muted-foreground">{request.hint}</p>}
      </div>
      <AnswerBar note="Credentials are encrypted at rest">
        <Button type="submit" size="sm" disabled={!answer || isSubmitting}>
          {isSubmitting ? <Spinner /> : <Check className="size-3.5" />}
          {isSubmitting ? 'Saving...' : 'Save'}
        </Button>
        <Button type="button" size="sm" variant="ghost" disabled={isSubmitting} onClick={cancel}>
          <X className="size-3.5" />
          Cancel
        </Button>
      </AnswerBar>
    </form>
  );
}
