import { useRef } from 'react';

/**
 * Lets a menu entry move the focus. A closing menu normally returns the focus to its trigger. An action that was passed
 * to `afterClose` runs instead. Pass `onCloseAutoFocus` to the content of the menu.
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
