import { createContext } from 'react';

/**
 * A function that decides which element gets the focus when a menu or popover inside the provider closes. It is called
 * like `onCloseAutoFocus`. Without it, the button that has opened the menu gets the focus back.
 */
export const CloseFocusContext = createContext<((event: Event) => void) | undefined>(undefined);
