/**
 * The element of a dialog that the shell draws, such as a message box. Its content is in a shadow root, so selectors
 * find only this element.
 */
const SHELL_DIALOG = 'shell-dialog';

/** Selectors of open elements that handle Escape themselves. */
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

/**
 * Whether a dialog or viewer covers the window. Popovers do not count, because the rest of the window stays usable
 * while they are open.
 */
export function hasOpenDialog(): boolean {
  const dialogs = document.querySelectorAll(
    `${SHELL_DIALOG}, :is([role="dialog"], [role="alertdialog"])[data-state="open"]`,
  );
  return [...dialogs].some((dialog) => !dialog.closest('[data-radix-popper-content-wrapper]'));
}

/** Whether an element is open that handles Escape and Tab itself, such as a dialog or a menu. A drag counts too. */
export function hasOpenOverlay(): boolean {
  return document.querySelector(OVERLAYS) !== null;
}

/** Cancels the topmost dialog of the shell. Returns false if there is none. */
export function dismissShellDialog(): boolean {
  const dialog = document.querySelector(SHELL_DIALOG);
  dialog?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  return dialog !== null;
}
