import type { FromPage } from '../wire.ts';

/** Tells whether the window has the focus: when the page has loaded, and at each change after that. */
export function watchFocus(report: (message: FromPage) => void): void {
  let told = false;
  let nextLook = 0;

  function look(): void {
    const hasFocus = document.hasFocus();
    if (hasFocus !== told) report({ kind: 'focus', hasFocus: (told = hasFocus) });
    // While a frame inside has the focus, the window can lose it without an event here.
    clearTimeout(nextLook);
    if (hasFocus && document.activeElement instanceof HTMLIFrameElement) nextLook = setTimeout(look, 500);
  }

  addEventListener('load', () => {
    report({ kind: 'loaded', hasFocus: (told = document.hasFocus()) });
    // On its way from one element to another, the focus is nowhere for a moment.
    addEventListener('focus', () => setTimeout(look));
    addEventListener('blur', () => setTimeout(look));
  });
}
