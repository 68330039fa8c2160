import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ReactNode, useId } from 'react';
import { RowLayout } from './settings-row.tsx';
import { settingsUI } from './settings-ui.ts';

export interface SettingsFieldProps {
  label?: ReactNode;
  /** Shown only with a label. */
  description?: string;
  error?: string;
  inCard?: boolean;
  className?: string;
}

/** Connects a control to its title, its description and its error. */
interface ControlProps {
  id: string;
  'aria-describedby'?: string;
  'aria-invalid'?: true;
}

type FieldProps = SettingsFieldProps & { children: (control: ControlProps) => ReactNode };

/** A title, a control and its error, one below the other. */
export function SettingsField(props: FieldProps) {
  const { title, control, error } = useField(props);
  return (
    <div className={cn('flex flex-col gap-2', props.inCard && settingsUI.inset, props.className)}>
      {title}
      {control}
      {error}
    </div>
  );
}

/** Like `SettingsField`, but with the control on the right. */
export function SettingsFieldRow(props: FieldProps) {
  const { title, control, error } = useField(props);
  const words = (
    <>
      {title}
      {error}
    </>
  );
  return (
    <RowLayout title={words} inCard={props.inCard} className={props.className}>
      {control}
    </RowLayout>
  );
}

function useField({ label, description, error, children }: FieldProps) {
  const id = useId();
  const [labelId, descriptionId, errorId] = [`${id}-label`, `${id}-description`, `${id}-error`];
  const hasDescription = Boolean(label && description);
  return {
    title: label && (
      <div className="select-none">
        <label id={labelId} htmlFor={id} className={cn('block', settingsUI.label)}>
          {label}
        </label>
        {hasDescription && (
          <p id={descriptionId} className={settingsUI.description} onClick={() => press(id)}>
            {description}
          </p>
        )}
      </div>
    ),
    control: children({
      id,
      'aria-describedby': error ? errorId : hasDescription ? descriptionId : undefined,
      'aria-invalid': error ? true : undefined,
    }),
    error: error && (
      <p id={errorId} role="alert" className="text-sm text-destructive-text">
        {error}
      </p>
    ),
  };
}

/**
 * A click on the description works like a click on the title. The description is not inside the `label` element,
 * because it would become a part of the control's name.
 */
function press(controlId: string): void {
  document.getElementById(`${controlId}-label`)?.click();
}
