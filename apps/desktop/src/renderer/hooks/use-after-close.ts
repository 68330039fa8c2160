import { useRef } from 'react';

/**
 * Lets the action of a menu entry move the focus. Normally, a closing menu returns the focus to its trigger. If the
 * entry has passed its action to `afterClose`, the menu runs this action instead. Pass `onCloseAutoFocus` to the
 * content of the menu.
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
