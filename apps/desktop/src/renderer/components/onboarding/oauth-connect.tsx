/*
 * Renders the field for a pasted authorization code while a sign-in waits for one, and otherwise
 * just the message of a failed attempt. The typed text stays in `CodeForm` until it is submitted,
 * when the trimmed code goes to the caller's callback.
 */
import { type FormEvent, useState } from 'react';
import { SettingsField } from '@/components/settings/settings-field.tsx';
import { Input } from '@/components/ui/input.tsx';
import type { CredentialStatus } from './onboarding-state.ts';
import { StepError, useFocusWhenEnabled } from './primitives.tsx';

export const AUTH_CODE_FORM = 'auth-code-form';

export interface OAuthConnectProps {
  status: CredentialStatus;
  errorMessage?: string;
  isWaitingForCode?: boolean;
  onSubmitAuthCode?: (code: string) => void;
  formId?: string;
}

/** The field for the code of a sign-in, or the reason why the sign-in has failed. */
export function OAuthConnect({ status, errorMessage, isWaitingForCode, ...form }: OAuthConnectProps) {
  // A message that is present while the status is not 'error' stays hidden.
  const error = status === 'error' ? errorMessage : undefined;
  // Comes before the plain error, so that a refused code is reported at the field. `CodeForm`
  // stays mounted as long as the flag stays true, which keeps the pasted text.
  if (isWaitingForCode) return <CodeForm error={error} disabled={status === 'validating'} {...form} />;
  return error ? <StepError>{error}</StepError> : null;
}

type CodeFormProps = Pick<OAuthConnectProps, 'onSubmitAuthCode' | 'formId'> & { error?: string; disabled: boolean };

/**
 * A button outside the form can submit it through its `form` attribute, which must then hold the
 * same id.
 */
function CodeForm({ error, disabled, onSubmitAuthCode, formId = AUTH_CODE_FORM }: CodeFormProps) {
  const [code, setCode] = useState('');
  const field = useFocusWhenEnabled<HTMLInputElement>(disabled);

  function submit(event: FormEvent): void {
    event.preventDefault();
    // ' abc ' is sent as 'abc', and a field with nothing but spaces sends nothing.
    if (code.trim()) onSubmitAuthCode?.(code.trim());
  }

  return (
    <form id={formId} lang="en" onSubmit={submit}>
      <SettingsField label="Authorization Code" error={error}>
        {(control) => (
          <Input
            {...control}
            ref={field}
            autoComplete="off"
            spellCheck={false}
            placeholder="Paste your authorization code here"
            className="bg-background font-mono"
            value={code}
            disabled={disabled}
            onChange={(event) => setCode(event.target.value)}
          />
        )}
      </SettingsField>
    </form>
  );
}
