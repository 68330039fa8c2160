import { createContext, type PropsWithChildren, use } from 'react';
import { contextMenuParts } from './styled-context-menu.tsx';
import { dropdownMenuParts } from './styled-dropdown.tsx';

/** The components for menu entries that work both in a dropdown menu and in a context menu. */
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
