import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { menuClasses } from '@zorva-agent/ui/ui/menu-classes.ts';
import { DropdownMenu as Menu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { createMenuParts } from './menu-parts.tsx';
import { styled } from './styled.tsx';

export { DropdownMenu, DropdownMenuShortcut, DropdownMenuSub } from './styled-dropdown.tsx';
export const DropdownMenuPortal = Menu.Portal;
export const DropdownMenuTrigger = styled(Menu.Trigger, 'dropdown-menu-trigger', 'select-none');

export const {
  Group: DropdownMenuGroup,
  Item: DropdownMenuItem,
  CheckboxItem: DropdownMenuCheckboxItem,
  RadioGroup: DropdownMenuRadioGroup,
  RadioItem: DropdownMenuRadioItem,
  Label: DropdownMenuLabel,
  Separator: DropdownMenuSeparator,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
} = createMenuParts(Menu, 'dropdown-menu');

export function DropdownMenuContent({ className, ...props }: ComponentProps<typeof Menu.Content>) {
  return (
    <Menu.Portal>
      <Menu.Content
        data-slot="dropdown-menu-content"
        sideOffset={4}
        collisionPadding={8}
        className={cn(menuClasses.content, className)}
        {...props}
      />
    </Menu.Portal>
  );
}
