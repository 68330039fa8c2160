/*
 * Shows a text with a row of buttons through `openDialog` and turns each way of closing it into a
 * button index: a click gives the button's own, a dismissal gives `cancelButton`. The arrow keys
 * only move the focus.
 */
import type { MessageBox } from '../types.ts';
import { element, openDialog } from './dialog.ts';

/** Returns the index of the chosen button. */
export function showMessageBox(box: MessageBox): Promise<number> {
  const { title, message, detail, defaultButton = 0, cancelButton = 0 } = box;
  const content: HTMLElement[] = [];
  // Without a title the message becomes the heading, so adding it here would show it twice.
  if (title) content.push(element('p', { textContent: message }));
  if (detail) content.push(element('p', { textContent: detail, className: 'detail' }));

  return openDialog((answer) => {
    const buttons = box.buttons.map((textContent, at) => element('button', { textContent, onclick: () => answer(at) }));
    const start = buttons[defaultButton];
    start?.classList.add('default');
    return {
      role: 'alertdialog',
      heading: title || message,
      content,
      buttons,
      start,
      onDismiss: () => answer(cancelButton),
      onKey({ key }) {
        const at = buttons.findIndex((button) => button.matches(':focus'));
        if (at === -1) return; // no button has the focus, so the arrow keys scroll the text
        if (key === 'ArrowRight' || key === 'ArrowDown') buttons[(at + 1) % buttons.length]?.focus();
        // `at(-1)` is the last button, so going back from the first one wraps round.
        if (key === 'ArrowLeft' || key === 'ArrowUp') buttons.at(at - 1)?.focus();
      },
    };
  });
}
