/*
 * Renders a settings row with a switch whose state the caller owns.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';
import { Switch } from '@/components/ui/switch.tsx';
import { SettingsFieldRow, type SettingsFieldProps } from './settings-field.tsx';

export interface SettingsToggleProps extends Omit<SettingsFieldProps, 'error'> {
  label: ReactNode;
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  disabled?: boolean;
}

export function SettingsToggle({ checked, onCheckedChange, disabled, className, ...field }: SettingsToggleProps) {
  // The whole row is dimmed when disabled, so the switch keeps full opacity. Two layers of 50%
  // would leave it at 25%.
  return (
    <SettingsFieldRow {...field} className={cn(disabled && 'opacity-50', className)}>
      {(control) => (
        <Switch {...control} {...{ checked, onCheckedChange, disabled }} className="disabled:opacity-100" />
      )}
    </SettingsFieldRow>
  );
}
