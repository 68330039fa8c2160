/*
 * Provides a text field that masks its content until the user reveals it, alone or inside a titled
 * settings field. The caller owns the text, while the field itself remembers whether it is
 * revealed. The titled version passes on the new text instead of the change event.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Eye, EyeOff } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { Input } from '@/components/ui/input.tsx';
import { SettingsField, type SettingsFieldProps } from './settings-field.tsx';

/**
 * The type is left out because the field switches it itself. A type among the props would be
 * spread later and would override the mask.
 */
type MaskedInputProps = Omit<ComponentProps<typeof Input>, 'type'>;

export interface SettingsSecretInputProps extends SettingsFieldProps, Omit<MaskedInputProps, 'onChange'> {
  value: string;
  onChange: (value: string) => void;
}

/** A field with a title, for keys and tokens. */
export function SettingsSecretInput(props: SettingsSecretInputProps) {
  // What remains in input goes to the text field. The props from the settings field are spread
  // after it, so they win if both set the same one.
  const { label, description, error, inCard, className, onChange, placeholder = 'Enter value...', ...input } = props;
  return (
    <SettingsField {...{ label, description, error, inCard, className }}>
      {(control) => (
        <MaskedInput
          placeholder={placeholder}
          onChange={(event) => onChange(event.target.value)}
          {...input}
          {...control}
        />
      )}
    </SettingsField>
  );
}

/** A field whose text is hidden at first, with a button that shows it. */
export function MaskedInput({ className, ...props }: MaskedInputProps) {
  // Belongs to the mounted field, so the text is masked again after a remount, but stays revealed
  // while the value changes.
  const [isRevealed, setRevealed] = useState(false);
  const Icon = isRevealed ? EyeOff : Eye;
  // The right padding of the input is as wide as the button, which keeps long text from running
  // beneath it. The button is not a tab stop, so Tab leaves the input for the next control.
  return (
    <div className="relative w-full">
      <Input
        type={isRevealed ? 'text' : 'password'}
        autoComplete="off"
        spellCheck={false}
        className={cn('pr-10', className)}
        {...props}
      />
      <button
        type="button"
        tabIndex={-1}
        aria-label={isRevealed ? '値を隠す' : '値を表示'}
        className="absolute inset-y-0 right-0 flex w-10 items-center justify-center text-muted-foreground transition-colors hover:text-foreground"
        onMouseDown={(event) => event.preventDefault()} // keeps the caret in the field
        onClick={() => setRevealed(!isRevealed)}
      >
        <Icon className="size-4" />
      </button>
    </div>
  );
}
