/*
 * Joins text inputs with the title, description and error of a settings field. Each component
 * splits its props into those for the field and those for the native control. The field then hands
 * back an id and ARIA attributes, which are spread last, so that they win over the caller's and
 * the label stays connected.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ChangeEvent, ComponentProps, ReactNode } from 'react';
import { Input } from '@/components/ui/input.tsx';
import { Textarea } from '@/components/ui/textarea.tsx';
import { SettingsField, type SettingsFieldProps, SettingsFieldRow } from './settings-field.tsx';
import { MaskedInput } from './settings-secret-input.tsx';

/**
 * `onChange` receives the text and not the event. `type` is removed so that the input variants can
 * allow only a few types, and a textarea none.
 */
type TextProps<Tag extends 'input' | 'textarea'> = SettingsFieldProps &
  Omit<ComponentProps<Tag>, 'onChange' | 'type'> & { value: string; onChange: (value: string) => void };

export type SettingsInputRowProps = TextProps<'input'> & { type?: 'text' | 'password' | 'email' | 'url' };
export type SettingsInputProps = SettingsInputRowProps & { action?: ReactNode };

/** `maxLength` only shows a counter. The user can still type more. */
export type SettingsTextareaProps = TextProps<'textarea'>;

export function SettingsInput({ type = 'text', action, ...props }: SettingsInputProps) {
  // A `className` from the caller lands on the field around the control, not on the input.
  const { field, input } = split(props);
  return (
    <SettingsField {...field}>
      {(control) => (
        <div className="flex items-center gap-2">
          {type === 'password' ? (
            <MaskedInput {...input} {...control} />
          ) : (
            <Input type={type} {...input} {...control} />
          )}
          {action}
        </div>
      )}
    </SettingsField>
  );
}

export function SettingsInputRow(props: SettingsInputRowProps) {
  const { field, input } = split(props);
  return (
    <SettingsFieldRow {...field}>{(control) => <Input {...input} {...control} className="w-52" />}</SettingsFieldRow>
  );
}

/**
 * `maxLength` is taken out of the props, so it never reaches the textarea. There, the browser
 * would stop the typing at the limit.
 */
export function SettingsTextarea({ maxLength, rows = 4, ...props }: SettingsTextareaProps) {
  const { field, input } = split(props);
  // Compared with undefined, so a limit of 0 also shows a counter.
  const hasCounter = maxLength !== undefined;
  // With a limit of 3, "abc" is fine and "abcd" is too long. Either this or an error from the
  // caller marks the textarea as invalid.
  const isTooLong = hasCounter && props.value.length > maxLength;
  return (
    <SettingsField {...field}>
      {(control) => (
        <div className="relative flex">
          <Textarea
            {...input}
            {...control}
            rows={rows}
            aria-invalid={isTooLong || control['aria-invalid']}
            className={cn('field-sizing-fixed resize-y dark:bg-transparent', hasCounter && 'pb-6')}
          />
          {hasCounter && (
            <span
              className={cn(
                'absolute right-3 bottom-1.5 text-xs tabular-nums',
                isTooLong ? 'text-destructive-text' : 'text-muted-foreground',
              )}
            >
              {props.value.length}/{maxLength}
            </span>
          )}
        </div>
      )}
    </SettingsField>
  );
}

/**
 * Whatever is not named here goes to the native element, so a new prop of the field must be added
 * to both lists. Otherwise it would end up on the input, and the field would not get it.
 */
function split<Props extends SettingsFieldProps & { onChange: (value: string) => void }>(props: Props) {
  const { label, description, error, inCard, className, onChange, ...rest } = props;
  return {
    field: { label, description, error, inCard, className },
    input: { ...rest, onChange: (event: ChangeEvent<{ value: string }>) => onChange(event.target.value) },
  };
}
