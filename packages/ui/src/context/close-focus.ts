import { createContext } from 'react';

/**
 * Handles the closing of the menus and popovers around which it is provided, like their `onCloseAutoFocus`. Without it,
 * the button that has opened a menu gets the focus back.
 */
export const CloseFocusContext = createContext<((event: Event) => void) | undefined>(undefined);
