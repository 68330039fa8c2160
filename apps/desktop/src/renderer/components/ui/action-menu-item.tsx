import type { ReactNode } from 'react';
import { type ActionId, useActionLabel } from '@/actions/index.ts';
import { DropdownMenuShortcut, StyledDropdownMenuItem } from './styled-dropdown.tsx';

/** A menu item with the label and the shortcut of an action. `onClick` must run the action. */
export function ActionMenuItem({
  action,
  onClick,
  children,
}: {
  action: ActionId;
  onClick?: () => void;
  children?: ReactNode;
}) {
  const { label, hotkey } = useActionLabel(action);
  return (
    <StyledDropdownMenuItem onClick={() => onClick?.()}>
      {children ?? label}
      {hotkey && <DropdownMenuShortcut>{hotkey}</DropdownMenuShortcut>}
    </StyledDropdownMenuItem>
  );
}
