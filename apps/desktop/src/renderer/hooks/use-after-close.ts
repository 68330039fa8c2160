import { useRef } from 'react';

/**
 * For a menu entry that moves the focus. A menu that closes returns the focus to its trigger. An action that was given
 * to `afterClose` runs instead of that. Pass `onCloseAutoFocus` to the content of the menu.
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
