/** A dialog of the shell. The page can see only this element, because its content is in a shadow root. */
const SHELL_DIALOG = 'shell-dialog';

/** The elements that handle Escape themselves. */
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

/** Whether a dialog or viewer covers the window. Popovers do not count, because the window stays usable beside them. */
export function hasOpenDialog(): boolean {
  const dialogs = document.querySelectorAll(
    `${SHELL_DIALOG}, :is([role="dialog"], [role="alertdialog"])[data-state="open"]`,
  );
  return [...dialogs].some((dialog) => !dialog.closest('[data-radix-popper-content-wrapper]'));
}

/** Whether a dialog, menu, drag or similar is active, which handles Escape and Tab itself. */
export function hasOpenOverlay(): boolean {
  return document.querySelector(OVERLAYS) !== null;
}

/** Cancels the topmost dialog of the shell. Returns false if there is none. */
export function dismissShellDialog(): boolean {
  const dialog = document.querySelector(SHELL_DIALOG);
  dialog?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  return dialog !== null;
}
