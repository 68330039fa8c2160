import { useRef } from 'react';

/**
 * For a menu entry that moves the focus elsewhere. An open menu holds the focus, and a closing one hands it back to its
 * trigger: what was given to `afterClose` runs in place of that. `onCloseAutoFocus` goes to the menu's content.
 */
export function useAfterClose() {
  const pending = useRef<(() => void) | null>(null);
  return {
    afterClose: (action: () => void) => {
      pending.current = action;
    },
    onCloseAutoFocus: (event: Event) => {
      const action = pending.current;
      if (!action) return;
      pending.current = null;
      event.preventDefault();
      action();
    },
  };
}
