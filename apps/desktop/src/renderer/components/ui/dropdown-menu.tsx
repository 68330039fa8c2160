/*
 * Gathers the dropdown menu's parts under one set of names. Some come from `styled-dropdown.tsx`,
 * and the rest are made from Radix's menu by `createMenuParts`, which the context menu uses as
 * well.
 */
import { DropdownMenu as Menu } from 'radix-ui';
import { createMenuParts } from './menu-parts.tsx';
import { styled } from './styled.tsx';

export { DropdownMenu, DropdownMenuContent, DropdownMenuShortcut, DropdownMenuSub } from './styled-dropdown.tsx';
export const DropdownMenuPortal = Menu.Portal;
export const DropdownMenuTrigger = styled(Menu.Trigger, 'dropdown-menu-trigger', 'select-none');

export const {
  Group: DropdownMenuGroup,
  MenuItem: DropdownMenuItem,
  CheckboxItem: DropdownMenuCheckboxItem,
  RadioGroup: DropdownMenuRadioGroup,
  RadioItem: DropdownMenuRadioItem,
  Label: DropdownMenuLabel,
  Separator: DropdownMenuSeparator,
  SubTrigger: DropdownMenuSubTrigger,
  SubContent: DropdownMenuSubContent,
} = createMenuParts(Menu, 'dropdown-menu');
