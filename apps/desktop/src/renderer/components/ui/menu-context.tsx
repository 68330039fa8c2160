import { type ComponentProps, type ComponentType, createContext, type PropsWithChildren, use } from 'react';
import {
  StyledContextMenuItem,
  StyledContextMenuSeparator,
  StyledContextMenuSub,
  StyledContextMenuSubContent,
  StyledContextMenuSubTrigger,
} from './styled-context-menu.tsx';
import {
  DropdownMenuSub,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from './styled-dropdown.tsx';

/** What a menu's body is made of when it is shown both in a dropdown and at a right click. */
export interface MenuComponents {
  MenuItem: ComponentType<ComponentProps<typeof StyledDropdownMenuItem>>;
  Separator: ComponentType<ComponentProps<typeof StyledDropdownMenuSeparator>>;
  Sub: ComponentType<ComponentProps<typeof DropdownMenuSub>>;
  SubTrigger: ComponentType<ComponentProps<typeof StyledDropdownMenuSubTrigger>>;
  SubContent: ComponentType<ComponentProps<typeof StyledDropdownMenuSubContent>>;
}

const dropdownComponents: MenuComponents = {
  MenuItem: StyledDropdownMenuItem,
  Separator: StyledDropdownMenuSeparator,
  Sub: DropdownMenuSub,
  SubTrigger: StyledDropdownMenuSubTrigger,
  SubContent: StyledDropdownMenuSubContent,
};

const contextMenuComponents: MenuComponents = {
  MenuItem: StyledContextMenuItem,
  Separator: StyledContextMenuSeparator,
  Sub: StyledContextMenuSub,
  SubTrigger: StyledContextMenuSubTrigger,
  SubContent: StyledContextMenuSubContent,
};

const MenuComponentsContext = createContext(dropdownComponents);

export function useMenuComponents(): MenuComponents {
  return use(MenuComponentsContext);
}

export function DropdownMenuProvider({ children }: PropsWithChildren) {
  return <MenuComponentsContext value={dropdownComponents}>{children}</MenuComponentsContext>;
}

export function ContextMenuProvider({ children }: PropsWithChildren) {
  return <MenuComponentsContext value={contextMenuComponents}>{children}</MenuComponentsContext>;
}
