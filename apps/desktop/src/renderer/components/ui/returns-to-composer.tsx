import { CloseFocusContext } from '@zorva-agent/ui/context/close-focus.ts';
import type { MouseEvent, ReactNode } from 'react';
import { raiseWindowEvent, returnToComposer } from '@/lib/window-events.ts';

/**
 * Contains controls that people use while they write a message. After a click on one of these controls, or when its
 * menu closes, the composer gets the focus, so that the next words are not lost.
 */
export function ReturnsToComposer({ children }: { children: ReactNode }) {
  return (
    <CloseFocusContext value={returnToComposer}>
      <div className="contents" onClick={returnAfterClick}>
        {children}
      </div>
    </CloseFocusContext>
  );
}

const BUTTON = ':is(button, [role=button])';

function returnAfterClick({ currentTarget: area, detail, target }: MouseEvent<HTMLElement>): void {
  if (!(target instanceof Element) || !target.closest(BUTTON)) return;
  // Waits until the page shows the effect of the click, which may have removed the button or opened a menu.
  setTimeout(() => {
    const focused = document.activeElement;
    // A click by the keyboard has no `detail`. The button then keeps the focus, so that Tab continues from there.
    const isOnButton = detail > 0 && area.contains(focused) && focused?.matches(`${BUTTON}:not([aria-expanded=true])`);
    if (focused === document.body || isOnButton) raiseWindowEvent('zorva:focus-input', undefined);
  });
}
