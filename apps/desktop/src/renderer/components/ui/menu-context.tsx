import { createContext, type PropsWithChildren, use } from 'react';
import { contextMenuParts } from './styled-context-menu.tsx';
import { dropdownMenuParts } from './styled-dropdown.tsx';

/** What a menu's body is made of when it is shown both in a dropdown and at a right click. */
export type MenuComponents = typeof dropdownMenuParts;

const MenuComponentsContext = createContext(dropdownMenuParts);

export function useMenuComponents(): MenuComponents {
  return use(MenuComponentsContext);
}

export function DropdownMenuProvider({ children }: PropsWithChildren) {
  return <MenuComponentsContext value={dropdownMenuParts}>{children}</MenuComponentsContext>;
}

export function ContextMenuProvider({ children }: PropsWithChildren) {
  return <MenuComponentsContext value={contextMenuParts}>{children}</MenuComponentsContext>;
}
