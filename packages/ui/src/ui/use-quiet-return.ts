import { type KeyboardEvent, useContext, useRef } from 'react';
import { CloseFocusContext } from '../context/close-focus.ts';

interface Handlers {
  onKeyDown?: (event: KeyboardEvent<HTMLDivElement>) => void;
  onEscapeKeyDown?: (event: globalThis.KeyboardEvent) => void;
  onCloseAutoFocus?: (event: Event) => void;
}

/**
 * Returns handlers for the content of a menu or a popover. When it closes, its button gets the focus back, and the
 * browser shows a focus ring around the button. The handlers hide this ring if the user has only used the mouse.
 */
export function useQuietReturn({ onKeyDown, onEscapeKeyDown, onCloseAutoFocus }: Handlers): Handlers {
  const usedKeys = useRef(false);
  const moveFocus = useContext(CloseFocusContext);
  return {
    onKeyDown(event) {
      usedKeys.current = true;
      onKeyDown?.(event);
    },
    // `onKeyDown` does not receive Escape, because the menu closes before that.
    onEscapeKeyDown(event) {
      usedKeys.current = true;
      onEscapeKeyDown?.(event);
    },
    onCloseAutoFocus(event) {
      onCloseAutoFocus?.(event);
      if (!event.defaultPrevented) moveFocus?.(event);
      if (!event.defaultPrevented && !usedKeys.current) queueMicrotask(hideRing);
    },
  };
}

function hideRing(): void {
  const button = document.activeElement;
  if (!(button instanceof HTMLElement) || !button.matches('[aria-haspopup]')) return;
  // Blurs the button first, because focusing it again would otherwise keep its ring.
  button.blur();
  button.focus({ focusVisible: false, preventScroll: true });
}
