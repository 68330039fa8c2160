import type { FromPage } from '../wire.ts';

/** Reports whether the window has the focus: when the page has loaded, and at each later change. */
export function watchFocus(report: (message: FromPage) => void): void {
  let told = false;
  let nextLook = 0;

  function look(): void {
    const hasFocus = document.hasFocus();
    if (hasFocus !== told) report({ kind: 'focus', hasFocus: (told = hasFocus) });
    // While a frame inside the page has the focus, the window can lose the focus without an event in this document. So
    // the state is checked again every half second.
    clearTimeout(nextLook);
    if (hasFocus && document.activeElement instanceof HTMLIFrameElement) nextLook = setTimeout(look, 500);
  }

  addEventListener('load', () => {
    report({ kind: 'loaded', hasFocus: (told = document.hasFocus()) });
    // Checks a moment later, because no element has the focus while it moves from one element to another.
    addEventListener('focus', () => setTimeout(look));
    addEventListener('blur', () => setTimeout(look));
  });
}
