import type { LlmConnection } from '@zorva-agent/core';
import { Check, ChevronDown } from 'lucide-react';
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import { SettingsField } from '@/components/settings/settings-field.tsx';
import { SettingsSecretInput } from '@/components/settings/settings-secret-input.tsx';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '@/components/ui/styled-dropdown.tsx';
import { styled } from '@/components/ui/styled.tsx';
import {
  type ApiKeySubmitData,
  type EndpointFields,
  fieldsOfPreset,
  getPresetsForProvider,
  initialFields,
  isCompatible,
  type Preset,
  type PresetKey,
  toSubmitData,
  withBaseUrl,
} from './api-key-form.ts';
import type { CredentialStatus } from './onboarding-state.ts';
import { OutsideLink, StepError, useFocusWhenEnabled } from './primitives.tsx';
import { type KeyProvider, OUTSIDE_PAGES } from './setup-methods.ts';

export const API_KEY_FORM = 'api-key-form';

export interface ApiKeyInputProps {
  status: CredentialStatus;
  errorMessage?: string;
  onSubmit: (data: ApiKeySubmitData) => void;
  formId?: string;
  disabled?: boolean;
  providerType?: KeyProvider;
  /** The form starts with the address and the models of this connection. */
  connection?: LlmConnection;
}

const Code = styled('code', 'code', 'rounded-sm bg-foreground/6 px-1 font-mono');

const gatewayHelp = (kind: string, link: string, url: string) => (
  <>
    Required for {kind} endpoints.
    <br />
    Format: <Code>provider/model-name</Code>. <OutsideLink href={url}>{link}</OutsideLink>
  </>
);

const MODEL_HELP: Partial<Record<PresetKey, ReactNode>> = {
  openrouter: gatewayHelp('OpenRouter-compatible', 'Browse models', OUTSIDE_PAGES.openRouterModels),
  vercel: gatewayHelp('Vercel AI Gateway', 'View supported models', OUTSIDE_PAGES.vercelModels),
  ollama: (
    <>
      Use any model pulled via <Code>ollama pull</Code>. No API key required.
    </>
  ),
  custom: 'Required for custom endpoints. Use the provider-specific model ID.',
};

/** The form for a key and its endpoint. The caller has the submit button, which refers to the form by its id. */
export function ApiKeyInput(props: ApiKeyInputProps) {
  const { status, errorMessage, onSubmit, formId = API_KEY_FORM, providerType = 'anthropic', connection } = props;
  const disabled = props.disabled || status === 'validating';
  const presets = getPresetsForProvider(providerType, connection);
  const [apiKey, setApiKey] = useState('');
  const [fields, setFields] = useState(() => initialFields(presets, connection));
  const [modelError, setModelError] = useState<string>();
  /** Whether the user has changed the form since the error appeared. */
  const [isErrorOutdated, setErrorOutdated] = useState(false);
  const error = status === 'error' && !isErrorOutdated ? errorMessage : undefined;
  const lastField = useFocusWhenEnabled<HTMLInputElement>(disabled);
  const hasEndpoint = isCompatible(fields.preset);

  function change(changed: EndpointFields): void {
    setFields(changed);
    setModelError(undefined);
    setErrorOutdated(true);
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    setErrorOutdated(false);
    const data = toSubmitData(apiKey, fields);
    if (data) onSubmit(data);
    else setModelError('Default model is required for compatible endpoints.');
  }

  return (
    <form
      id={formId}
      lang="en"
      className="flex flex-col gap-4 [&_input]:bg-background"
      onSubmit={submit}
      onFocus={({ target }) => {
        if (target instanceof HTMLInputElement) lastField.current = target;
      }}
    >
      <SettingsSecretInput
        ref={lastField}
        label="API Key"
        placeholder={providerType === 'openai' ? 'sk-...' : 'sk-ant-...'}
        value={apiKey}
        disabled={disabled}
        className={error ? '[&_input]:focus-visible:ring-destructive' : undefined}
        onChange={(key) => {
          setApiKey(key);
          setErrorOutdated(true);
        }}
      />
      {presets.length > 1 && (
        <div className="flex flex-col gap-2">
          <PresetRow
            presets={presets}
            active={fields.preset}
            disabled={disabled}
            onSelect={(preset) => change(fieldsOfPreset(preset))}
          />
          {hasEndpoint && (
            <Input
              aria-label="Base URL"
              inputMode="url"
              autoComplete="off"
              spellCheck={false}
              placeholder="https://api.example.com"
              value={fields.baseUrl}
              disabled={disabled}
              onChange={(event) => change(withBaseUrl(fields, event.target.value, presets))}
            />
          )}
        </div>
      )}
      {hasEndpoint && (
        <div>
          <SettingsField
            error={modelError}
            label={
              <span>
                Default Model{' '}
                <span className="font-normal text-muted-foreground">
                  · {fields.baseUrl.trim() ? 'required' : 'optional'}
                </span>
              </span>
            }
          >
            {(control) => (
              <Input
                {...control}
                autoComplete="off"
                spellCheck={false}
                placeholder={
                  providerType === 'openai' ? undefined : 'e.g. anthropic/claude-opus-4.6, anthropic/claude-haiku-4.5'
                }
                className="text-ellipsis"
                value={fields.models}
                disabled={disabled}
                onChange={(event) => change({ ...fields, models: event.target.value })}
              />
            )}
          </SettingsField>
          <div className="mt-2 text-xs leading-relaxed text-muted-foreground">
            <p>Comma-separated list. The first model is the default. The last is used for summarization.</p>
            <p>{MODEL_HELP[fields.preset.key]}</p>
          </div>
        </div>
      )}
      {error && <StepError key={error}>{error}</StepError>}
    </form>
  );
}

interface PresetRowProps {
  presets: Preset[];
  active: Preset;
  disabled: boolean;
  onSelect: (preset: Preset) => void;
}

function PresetRow({ presets, active, disabled, onSelect }: PresetRowProps) {
  const id = useId();
  return (
    <div className="flex items-center justify-between">
      <span id={`${id}-label`} className="text-sm font-medium">
        Endpoint
      </span>
      <DropdownMenu>
        <DropdownMenuTrigger asChild disabled={disabled}>
          <Button
            type="button"
            variant="outline"
            size="sm"
            aria-labelledby={`${id}-label ${id}-value`}
            className="h-7 gap-1.5 pr-2"
          >
            <span id={`${id}-value`}>{active.label}</span>
            <ChevronDown className="size-3 text-muted-foreground" />
          </Button>
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent align="end" className="z-floating-menu">
          {presets.map((preset) => (
            <StyledDropdownMenuItem key={preset.key} className="justify-between pr-2" onSelect={() => onSelect(preset)}>
              {preset.label}
              {preset.key === active.key && <Check />}
            </StyledDropdownMenuItem>
          ))}
        </StyledDropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
