/*
 * Shows one property with its label and description, and a field that suits the type of its
 * control. The value belongs to the parent: a field displays what it is given and reports changes
 * through `onChange`. Number fields also hold the typed text for a while, because the reported
 * number may differ from it.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useId, useState } from 'react';
import type { ControlType, PropDefinition } from '../registry/types.ts';
import { boundedNumber } from './prop-values.ts';

const FIELD = 'focus-ring mt-1.5 block rounded-[6px] border bg-background px-2 py-1 text-sm';

interface PropControlProps {
  definition: PropDefinition;
  value: unknown;
  onChange(value: unknown): void;
}

interface EditorProps extends Omit<PropControlProps, 'definition'> {
  id: string;
  control: ControlType;
}

/**
 * The generated id ties the label to the field, and stays unique when several controls are on the
 * page.
 */
export function PropControl({ definition: { name, description, control }, ...editing }: PropControlProps) {
  const id = useId();
  return (
    <div>
      <label htmlFor={id} className="font-mono text-xs font-medium">
        {name}
      </label>
      {description && <p className="text-xs text-muted-foreground">{description}</p>}
      <Editor id={id} control={control} {...editing} />
    </div>
  );
}

function Editor({ id, control, value, onChange }: EditorProps) {
  // Without the fallback, a missing value would appear as the word "undefined" or "null".
  const text = String(value ?? '');
  const field = { id, value: text, onChange: (event: { target: { value: string } }) => onChange(event.target.value) };
  switch (control.type) {
    // A missing value is shown as false, so the first click reports true.
    case 'boolean':
      return (
        <button
          id={id}
          type="button"
          aria-pressed={Boolean(value)}
          className={cn(
            FIELD,
            'w-16 font-mono text-xs aria-pressed:border-success/30 aria-pressed:bg-success/10 aria-pressed:text-success-text',
          )}
          onClick={() => onChange(!value)}
        >
          {String(Boolean(value))}
        </button>
      );
    case 'string':
      return <input {...field} placeholder={control.placeholder} className={cn(FIELD, 'w-full')} />;
    case 'textarea':
      return (
        <textarea
          {...field}
          rows={control.rows ?? 3}
          placeholder={control.placeholder}
          spellCheck={false}
          className={cn(FIELD, 'w-full resize-y font-mono text-xs')}
        />
      );
    // Gets the raw value instead of `text`, because the editor compares it with a number.
    case 'number':
      return <NumberEditor id={id} control={control} value={value} onChange={onChange} />;
    // If the value matches no option, a hidden one holds it. Without that, the browser would show
    // a different option as selected although the value had not changed. Choosing an option
    // reports its value as a string.
    case 'select':
      return (
        <select {...field} className={cn(FIELD, 'w-full')}>
          {!control.options.some((option) => option.value === text) && <option hidden>{text}</option>}
          {control.options.map((option) => (
            <option key={option.value} value={option.value}>
              {option.label}
            </option>
          ))}
        </select>
      );
  }
}

/**
 * Spreading `control` gives the input its type and bounds. The browser does not stop somebody from
 * typing a number beyond them, so the reported number is bounded separately.
 */
function NumberEditor({ id, control, value, onChange }: EditorProps & { control: { type: 'number' } }) {
  // Shows the typed text until the field loses the focus, even if the number is out of bounds. Somebody who types 2500
  // types 2 first, which may be too small.
  const [typed, setTyped] = useState<string | null>(null);
  // With a minimum of 100, typing 2 reports 100. The typed 2 also gives 100 here, so it stays
  // visible until the blur, when the field shows 100. If a variant then sets 500 while the field
  // has the focus, 100 no longer matches and the field shows 500.
  const isTypedCurrent = typed !== null && boundedNumber(typed, control) === value;
  return (
    <input
      id={id}
      {...control}
      value={isTypedCurrent ? typed : String(value ?? 0)}
      className={cn(FIELD, 'w-24 tabular-nums')}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(boundedNumber(target.value, control));
      }}
      onBlur={() => setTyped(null)}
    />
  );
}
