const OVERLAYS = [
  'dialog[open]',
  '[role="dialog"]',
  '[role="alertdialog"]',
  ...['dialog', 'drawer', 'dropdown-menu', 'context-menu', 'popover', 'select'].map(
    (slot) => `[data-slot="${slot}-content"]`,
  ),
].join(',');

/** While a dialog, a menu or their like is open, Escape and Tab are its own. */
export function hasOpenOverlay(): boolean {
  return document.querySelector(OVERLAYS) !== null;
}
