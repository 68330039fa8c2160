const OVERLAYS = [
  'dialog[open]',
  '[role="dialog"]',
  '[role="alertdialog"]',
  ...['dialog', 'drawer', 'dropdown-menu', 'context-menu', 'popover', 'select'].map(
    (slot) => `[data-slot="${slot}-content"]`,
  ),
].join(',');

/** A dialog or a viewer that covers the window: not a popover, beside which the window goes on. */
export function hasOpenDialog(): boolean {
  const dialogs = document.querySelectorAll(':is([role="dialog"], [role="alertdialog"])[data-state="open"]');
  return [...dialogs].some((dialog) => !dialog.closest('[data-radix-popper-content-wrapper]'));
}

/** While a dialog, a menu or their like is open, Escape and Tab are its own. */
export function hasOpenOverlay(): boolean {
  return document.querySelector(OVERLAYS) !== null;
}
