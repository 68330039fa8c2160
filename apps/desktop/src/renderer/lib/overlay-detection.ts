/** The shell's questions. They lie in a shadow root, so that the page sees only the element around it. */
const SHELL_DIALOG = 'shell-dialog';

/** Everything that Escape closes or leaves before it reaches the window itself. */
const OVERLAYS = [
  SHELL_DIALOG,
  '[role="dialog"]',
  '[role="alertdialog"]',
  ...['dialog', 'drawer', 'dropdown-menu', 'context-menu', 'popover', 'select'].map(
    (slot) => `[data-slot="${slot}-content"]`,
  ),
  '[data-inline-menu]',
  '[data-dragging]',
  '[role="search"] :focus',
].join(',');

/** A dialog or a viewer that covers the window: not a popover, beside which the window goes on. */
export function hasOpenDialog(): boolean {
  const dialogs = document.querySelectorAll(
    `${SHELL_DIALOG}, :is([role="dialog"], [role="alertdialog"])[data-state="open"]`,
  );
  return [...dialogs].some((dialog) => !dialog.closest('[data-radix-popper-content-wrapper]'));
}

/** While a dialog, a menu, a drag or their like is open, Escape and Tab are its own. */
export function hasOpenOverlay(): boolean {
  return document.querySelector(OVERLAYS) !== null;
}

/** Declines the shell's topmost question. False when there is none. */
export function dismissShellDialog(): boolean {
  const dialog = document.querySelector(SHELL_DIALOG);
  dialog?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  return dialog !== null;
}
