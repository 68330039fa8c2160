// The shell's own dialogs, which it draws into the window's page. They are in the browser's top layer and in a shadow
// root outside the page's body, so that the page and the dialogs do not affect each other's styles, keys and clicks.

export interface Dialog {
  role: 'dialog' | 'alertdialog';
  heading: string;
  content: HTMLElement[];
  buttons: HTMLButtonElement[];
  /** CSS for the dialog's content. */
  css?: string;
  /** The element that has the focus at first, and again after a click outside the controls. */
  start?: HTMLElement;
  /** Called when the person presses Escape. */
  onDismiss(): void;
  /** Called when the person presses any other key. */
  onKey(event: KeyboardEvent): void;
}

/** The last dialog of the list is on top and receives the keys. */
const openDialogs: Dialog[] = [];

/** Shows a dialog above everything else, until `answer` is called. */
export async function openDialog<Answer>(build: (answer: (value: Answer) => void) => Dialog): Promise<Answer> {
  // Lets the page's earlier timers run first. In one of them, the menu that has asked for the dialog returns the focus,
  // and the page cannot move the focus while the dialog is open.
  await new Promise((resolve) => setTimeout(resolve));
  return new Promise((resolve) => {
    const frame = element('dialog');
    const host = document.createElement('shell-dialog');
    const restoreCaret = rememberCaret();
    const dialog = build((value) => {
      if (!frame.open) return;
      frame.close(); // returns the focus to the element that had it before
      restoreCaret();
      host.remove();
      openDialogs.splice(openDialogs.indexOf(dialog), 1);
      resolve(value);
    });

    frame.role = dialog.role;
    frame.append(
      element('h1', { id: 'heading', textContent: dialog.heading }),
      element('div', { id: 'content' }, dialog.content),
      element('footer', {}, dialog.buttons),
    );
    frame.setAttribute('aria-labelledby', 'heading');
    if (dialog.role === 'alertdialog') frame.setAttribute('aria-describedby', 'content');
    // Uses the page's light or dark colours, or the system's if the page has not chosen.
    const { colorScheme } = getComputedStyle(document.documentElement);
    frame.style.colorScheme = colorScheme === 'normal' ? 'light dark' : colorScheme;

    const root = host.attachShadow({ mode: 'open' });
    const style = new CSSStyleSheet();
    style.replaceSync(css + (dialog.css ?? ''));
    root.adoptedStyleSheets = [style];
    root.append(frame);
    frame.onclick = () => {
      if (!frame.querySelector(':focus')) dialog.start?.focus();
    };
    for (const type of ownEvents) host.addEventListener(type, (event) => event.stopPropagation());

    giveKeysToDialogs();
    openDialogs.push(dialog);
    document.documentElement.append(host);
    frame.showModal();
    dialog.start?.focus();
  });
}

/**
 * Returns a function that puts the caret back into the page's editable element. A text field in a dialog takes the caret
 * away, and the browser only returns the focus. Without the caret, the element would not receive what the person types.
 */
function rememberCaret(): () => void {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  return () => {
    const focused = document.activeElement;
    if (!range || !(focused instanceof HTMLElement && focused.isContentEditable)) return;
    selection?.removeAllRanges();
    selection?.addRange(range);
  };
}

/**
 * Makes an open dialog receive the keys instead of the page. Call this before the page's scripts run, because listeners
 * of the window run in the order in which they were added.
 */
export function giveKeysToDialogs(): void {
  window.addEventListener('keydown', onKeyDown, { capture: true });
}

function onKeyDown(event: KeyboardEvent): void {
  const dialog = openDialogs.at(-1);
  if (!dialog) return;
  event.stopImmediatePropagation();
  // Prevents the browser's own reaction to Escape, which could close a dialog of the page, or several of the shell's
  // dialogs at once. `onDismiss` closes only the top dialog.
  if (event.key === 'Escape') event.preventDefault();
  if (event.isComposing) return; // Enter and Escape belong to the input method
  if (event.key === 'Escape') dialog.onDismiss();
  // Ignores an Enter key that was already down when the dialog opened.
  else if (event.key === 'Enter' && event.repeat) event.preventDefault();
  else dialog.onKey(event);
}

/**
 * These events do not leave the dialog, because a page may close its menus at a click outside them. Key events are not
 * in this list, because `onKeyDown` stops them earlier.
 */
const ownEvents = [
  'pointerdown',
  'mousedown',
  'click',
  'focusin',
  'focusout',
  'wheel',
  'touchmove',
  'copy',
  'cut',
  'paste',
];

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  children: Node[] = [],
): HTMLElementTagNameMap[Tag] {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children);
  return made;
}

/** The dialogs' styles. A page can change them only with four variables that begin with `--shell-`. */
const css = `
:host { all: initial !important; }
dialog {
  --text: var(--shell-text, light-dark(#1d1f23, #f1f2f4));
  --surface: var(--shell-surface, light-dark(#ffffff, #292b2f));
  --accent: var(--shell-accent, light-dark(#1f66d6, #6ea3e8));
  --quiet: color-mix(in oklab, var(--text) 66%, var(--surface));
  --line: color-mix(in oklab, var(--text) 15%, var(--surface));

  box-sizing: border-box;
  width: min(440px, 100vw - 32px);
  max-height: calc(100vh - 32px);
  padding: 22px 24px 20px;
  border: 1px solid var(--line);
  border-radius: 12px;
  background: var(--surface);
  color: var(--text);
  box-shadow: 0 16px 48px #0000004d, 0 2px 8px #00000026;
  font: 14px/1.55 var(--shell-font, system-ui, sans-serif);
  overflow-wrap: anywhere;
}
dialog[open] { display: flex; flex-direction: column; }
dialog::backdrop { background: light-dark(#00000040, #00000080); }
h1 { margin: 0; font-size: 16px; line-height: 1.4; font-weight: 600; white-space: pre-wrap; }
#content { min-height: 0; overflow: auto; }
p { margin: 8px 0 0; white-space: pre-wrap; }
.detail { color: var(--quiet); font-size: 13px; }
footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
button {
  min-width: 88px;
  min-height: 32px;
  padding: 5px 16px;
  border: 1px solid var(--line);
  border-radius: 7px;
  background: none;
  color: inherit;
  font: inherit;
}
button:hover { background: color-mix(in oklab, var(--text) 5%, var(--surface)); }
button.default { border-color: transparent; background: var(--text); color: var(--surface); font-weight: 500; }
button.default:hover { background: color-mix(in oklab, var(--text) 88%, var(--surface)); }
:focus-visible { outline: 1px solid var(--accent); outline-offset: 2px; }
`;
