import { useEffect, useEffectEvent, useId, useState, type KeyboardEvent, type RefObject } from 'react';
import type { RichTextInputHandle } from '../rich-text-input.tsx';
import { applyChoice, findTrigger, type InlineMenu, type MenuRow, type Trigger } from './inline-menu.ts';

/** What `InlineMenuList` draws. */
export interface OpenMenu {
  id: string;
  menu: InlineMenu;
  query: string;
  rows: MenuRow[];
  highlighted: number;
  /** The caret's upper left corner, in the window. */
  position: { x: number; y: number };
  onHighlight(index: number): void;
  onChoose(row: MenuRow): void;
}

const LINE_HEIGHT = 20;

/**
 * Opens one of the menus when its sign stands before the caret. The field keeps the focus and hands its keys here.
 * `onLateKey` gets back an Enter for which the menu has found nothing.
 */
export function useInlineMenu(
  field: RefObject<RichTextInputHandle | null>,
  menus: readonly InlineMenu[],
  onLateKey?: (event: KeyboardEvent) => void,
) {
  const id = useId();
  const [trigger, setTrigger] = useState<(Trigger & Pick<OpenMenu, 'position'>) | null>(null);
  // By its key, so that a row stays under the highlight when others arrive.
  const [highlightedKey, setHighlightedKey] = useState<string>();
  /** Pressed while the menu was still looking for its rows: whether it was meant for one is known afterwards. */
  const [earlyKey, setEarlyKey] = useState<KeyboardEvent | null>(null);
  const menu = trigger && menus[trigger.menuIndex];
  const rows = menu ? menu.rows(trigger.query) : [];
  const highlighted = Math.max(
    0,
    rows.findIndex(({ key }) => key === highlightedKey),
  );
  const onHighlight = (index: number) => setHighlightedKey(rows.at(index % rows.length)?.key);

  function follow(next: typeof trigger) {
    setTrigger(next);
    setHighlightedKey(undefined);
    setEarlyKey(null);
    menus.forEach(({ onQuery }, index) => onQuery?.(index === next?.menuIndex ? next.query : null));
  }

  const close = () => follow(null);

  function handleEdit(value: string, caret: number) {
    const found = findTrigger(menus, value, caret);
    if (!found || !field.current) return close();
    follow({ ...found, position: positionOfCaret(field.current, value.slice(0, caret)) });
  }

  function onChoose(row: MenuRow) {
    if (trigger && field.current) field.current.replace(applyChoice(field.current.value, trigger, row));
    close();
    row.onChoose?.();
  }

  const carryOutEarlyKey = useEffectEvent(() => {
    if (!earlyKey) return;
    const row = rows[highlighted];
    if (row) return onChoose(row);
    close();
    if (earlyKey.key === 'Enter') onLateKey?.(earlyKey);
  });
  const isSearching = menu?.isSearching === true;
  useEffect(() => {
    if (!isSearching) carryOutEarlyKey();
  }, [isSearching]);

  /** True when the key was the menu's. */
  function handleKeyDown(event: KeyboardEvent): boolean {
    if (!menu) return false;
    const { key } = event;
    const row = rows[highlighted];
    const isChoice = key === 'Enter' || key === 'Tab';
    if (key === 'Escape') close();
    else if (row && isChoice) onChoose(row);
    else if (row && key === 'ArrowDown') onHighlight(highlighted + 1);
    else if (row && key === 'ArrowUp') onHighlight(highlighted - 1);
    // An Enter that was meant for a file must not send half of its name.
    else if (isChoice && isSearching) setEarlyKey(event);
    else return false;
    event.preventDefault();
    return true;
  }

  const open: OpenMenu | null = menu
    ? { id, menu, query: trigger.query, rows, highlighted, position: trigger.position, onHighlight, onChoose }
    : null;
  const fieldProps = open &&
    rows.length > 0 && { 'aria-controls': id, 'aria-activedescendant': `${id}-${highlighted}` };
  return { open, fieldProps, handleEdit, handleKeyDown, close };
}

function positionOfCaret(field: RichTextInputHandle, textBefore: string): OpenMenu['position'] {
  const caret = field.getCaretRect();
  if (caret && caret.x > 0) return { x: caret.x, y: caret.y };
  const { x, y } = field.getBoundingClientRect();
  return { x, y: y + textBefore.split('\n').length * LINE_HEIGHT };
}
