/*
 * Puts one and the same select into two layouts, a settings field and a settings row. Each layout
 * hands control props to a render function, which passes them on to the trigger of the select. The
 * caller owns the value.
 */
import type { ComponentProps } from 'react';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '@/components/ui/select.tsx';
import { SettingsField, type SettingsFieldProps, SettingsFieldRow } from './settings-field.tsx';

interface SelectProps {
  value: string;
  onValueChange: (value: string) => void;
  options: readonly { value: string; label: string }[];
  placeholder?: string;
  disabled?: boolean;
}

/**
 * Leaves out the error, so neither layout passes one on.
 */
export type SettingsSelectProps = SelectProps & Omit<SettingsFieldProps, 'error'>;

/**
 * The className styles the field around the select, not the trigger.
 */
export function SettingsSelect({ label, description, inCard, className, ...select }: SettingsSelectProps) {
  return (
    <SettingsField {...{ label, description, inCard, className }}>
      {(control) => <PlainSelect {...select} {...control} />}
    </SettingsField>
  );
}

export function SettingsSelectRow({ label, description, inCard, className, ...select }: SettingsSelectProps) {
  // The fixed width comes after the control props, so they cannot replace it.
  return (
    <SettingsFieldRow {...{ label, description, inCard, className }}>
      {(control) => <PlainSelect {...select} {...control} className="w-48" />}
    </SettingsFieldRow>
  );
}

/**
 * Takes out the props that the select itself needs and gives all others to the trigger, which is
 * how the control props of the layout reach the focusable element.
 */
function PlainSelect(props: SelectProps & ComponentProps<typeof SelectTrigger>) {
  const { value, onValueChange, options, placeholder = 'Select...', disabled, ...trigger } = props;
  return (
    <Select value={value} onValueChange={onValueChange} disabled={disabled}>
      <SelectTrigger {...trigger}>
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
