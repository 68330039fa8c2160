/** The entries of the library's menus and selection lists. Our own lists of options are reached with the Tab key. */
const ENTRY = ':is([role^=menuitem], [role=option])[data-radix-collection-item]';

/** The keys that move through a menu, with the index of the entry to which they lead. */
const DESTINATIONS: Partial<Record<string, (index: number, count: number) => number>> = {
  ArrowDown: (index) => index + 1,
  ArrowUp: (index) => index - 1,
  Home: () => 0,
  End: (_, count) => count - 1,
};

/**
 * Moves the focus to another entry of a menu or a selection list. The library would do this with a timer. In a busy
 * window, a second quick key would then start from the old entry, and Enter would choose the wrong one.
 */
export function moveInMenu(event: KeyboardEvent): void {
  const destination = DESTINATIONS[event.key];
  const entry = event.target;
  if (!destination || !(entry instanceof HTMLElement) || !entry.matches(ENTRY)) return;
  if (event.shiftKey || event.ctrlKey || event.altKey || event.metaKey) return;
  const menu = entry.closest('[role=menu], [role=listbox]');
  const entries = [...(menu?.querySelectorAll<HTMLElement>(`${ENTRY}:not([data-disabled])`) ?? [])];
  event.preventDefault(); // also tells the library to ignore the key
  entries[destination(entries.indexOf(entry), entries.length)]?.focus();
}
