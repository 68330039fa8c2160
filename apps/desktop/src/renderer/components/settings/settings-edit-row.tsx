/*
 * Builds a settings row that shows a value and offers an edit button. The button opens a popover
 * that gets the context and the example from the caller.
 */
import type { ReactNode } from 'react';
import type { EditContext } from '@/components/chat/edit-popover/edit-contexts.ts';
import { EditButton, EditPopover } from '@/components/chat/edit-popover/edit-popover.tsx';
import { SettingsRow, type SettingsRowProps } from './settings-row.tsx';

/**
 * `children` and `action` are left out because the component fills both itself, from `value` and
 * the edit popover.
 */
export interface SettingsEditRowProps extends Omit<SettingsRowProps, 'children' | 'action' | 'onClick'> {
  value?: ReactNode;
  editContext: EditContext;
  editExample?: string;
}

/** A setting that is changed by asking an agent to edit its file. */
export function SettingsEditRow({ value, editContext, editExample, ...row }: SettingsEditRowProps) {
  return (
    <SettingsRow {...row} action={<EditPopover trigger={<EditButton />} context={editContext} example={editExample} />}>
      {value}
    </SettingsRow>
  );
}
