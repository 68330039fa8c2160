import type { ReactNode } from 'react';
import { type ActionId, useActionLabel } from '@/actions/index.ts';
import { DropdownMenuShortcut, StyledDropdownMenuItem } from './styled-dropdown.tsx';

/** Shows an action's label and hotkey. Running it is left to `onClick`. */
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
