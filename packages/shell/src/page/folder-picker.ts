import type { FolderListing } from '../types.ts';
import { element, openDialog } from './dialog.ts';

/**
 * Lets the person choose a folder, and returns its path, or null if none was chosen. `list` returns the content of a
 * folder, and creates the folder first if `isNew` is set. If `list` fails, the picker shows the error's message. The
 * text field always shows the folder that the button 「選択」 would choose.
 */
export function showFolderPicker(
  title: string,
  start: string,
  list: (folder: string, isNew: boolean) => Promise<FolderListing>,
): Promise<string | null> {
  return openDialog<string | null>((answer) => {
    const parent = element('button', { textContent: '↑', disabled: true });
    parent.title = parent.ariaLabel = '上のフォルダーへ';
    const path = element('input', { value: start, ariaLabel: 'フォルダーのパス', spellcheck: false });
    const make = element('button', { textContent: '新規作成', title: 'この名前のフォルダーを作る', disabled: true });
    const problem = element('p', { role: 'alert' });
    const folders = element('select', { size: 10, ariaLabel: 'フォルダー' });
    const cancel = element('button', { textContent: 'キャンセル' });
    const choose = element('button', { textContent: '選択', className: 'default' });

    let shown: FolderListing | null = null;
    let latest = 0;

    /** Lists a folder. Returns null if this fails, or if the person has opened another folder meanwhile. */
    async function look(folder: string, isNew = false): Promise<FolderListing | null> {
      const request = ++latest;
      const result = await list(folder, isNew).catch((error: Error) => error);
      if (request !== latest) return null;
      problem.textContent = result instanceof Error ? result.message : '';
      return result instanceof Error ? null : result;
    }

    async function open(folder: string, isNew = false): Promise<void> {
      const before = path.value;
      const listing = await look(folder, isNew);
      if (!listing) return;
      shown = listing;
      if (path.value === before) show(listing.path); // if the text has changed, the person is typing and must not lose it
      parent.disabled = listing.parent === null;
      folders.replaceChildren(...listing.folders.map((name) => element('option', { textContent: name })));
    }

    /** Writes an existing folder into the text field. Turns off the button 「新規作成」 until the person types another path. */
    function show(folder: string): void {
      path.value = folder;
      make.disabled = true;
    }

    /** Selects the folder with this index in the list. -1 selects the folder whose content is listed. */
    function mark(at: number): void {
      folders.selectedIndex = at;
      const name = shown?.folders[at];
      if (shown) show(name === undefined ? shown.path : inside(shown.path, name));
    }

    parent.onclick = () => shown?.parent && open(shown.parent);
    path.oninput = () => {
      folders.selectedIndex = -1;
      make.disabled = false;
    };
    make.onclick = () => open(path.value, true);
    folders.onchange = () => mark(folders.selectedIndex);
    folders.onclick = ({ target }) => target === folders && mark(-1); // a click on the empty part of the list
    folders.ondblclick = ({ target }) => target !== folders && open(path.value);
    cancel.onclick = () => answer(null);
    choose.onclick = async () => {
      const listing = await look(path.value);
      if (listing) answer(listing.path);
    };

    void open(start);
    return {
      role: 'dialog',
      heading: title,
      content: [element('div', {}, [parent, path, make]), problem, folders],
      buttons: [cancel, choose],
      css,
      start: folders,
      onDismiss: () => answer(null),
      onKey(event) {
        const { key } = event;
        const isInList = folders.matches(':focus');
        if (key === 'Enter' && (isInList || path.matches(':focus'))) void open(path.value);
        // Arrow up on the first name selects the folder whose content is listed, and arrow down returns to the first
        // name. The browser's own list cannot do this.
        const leaves = key === 'ArrowUp' && folders.selectedIndex === 0;
        const enters = key === 'ArrowDown' && folders.selectedIndex === -1;
        if (isInList && (leaves || enters)) {
          event.preventDefault();
          mark(leaves ? -1 : 0);
        }
      },
    };
  });
}

function inside(folder: string, name: string): string {
  const separator = folder.startsWith('/') ? '/' : '\\';
  return folder.endsWith(separator) ? folder + name : folder + separator + name;
}

const css = `
dialog { width: min(540px, 100vw - 32px); }
#content { display: flex; flex-direction: column; gap: 10px; height: 380px; margin-top: 14px; }
#content > div { display: flex; gap: 8px; }
#content button { min-width: 36px; padding: 0; }
#content button:last-child { flex: none; padding: 0 10px; }
[role='alert'] { margin: 0; color: light-dark(#b3261e, #ffaba3); font-size: 13px; }
[role='alert']:empty { display: none; }
input, select {
  box-sizing: border-box;
  width: 100%;
  border: 1px solid var(--line);
  border-radius: 7px;
  background: none;
  color: inherit;
  font: inherit;
}
input { padding: 5px 10px; }
select { flex: 1; min-height: 0; padding: 4px; overflow: auto; }
option { padding: 4px 8px; border-radius: 5px; white-space: pre; }
option::before {
  content: '';
  display: inline-block;
  width: 16px;
  height: 13px;
  margin-right: 9px;
  vertical-align: -1px;
  background: var(--accent);
  clip-path: path('M0 2 Q0 0 2 0 H5.5 L7.5 2 H14 Q16 2 16 4 V11 Q16 13 14 13 H2 Q0 13 0 11 Z');
}
option:checked::before { background: currentcolor; }
:is(input, select):focus-visible { outline-offset: -1px; }
button:disabled { opacity: 0.45; }
`;
