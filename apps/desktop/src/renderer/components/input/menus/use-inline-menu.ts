import { useEffect, useEffectEvent, useId, useState, type KeyboardEvent, type RefObject } from 'react';
import { replaceSpan, typedSince, type FieldState } from '../field/pieces.ts';
import type { RichTextInputHandle } from '../rich-text-input.tsx';
import { applyChoice, findTrigger, isShown, type InlineMenu, type MenuRow, type Trigger } from './inline-menu.ts';

/** A key that chooses a row, pressed while the menu was still searching. `state` is the text at that moment. */
interface EarlyKey {
  event: KeyboardEvent;
  state: FieldState;
}

/** The properties of `InlineMenuList`. */
export interface OpenMenu {
  id: string;
  menu: InlineMenu;
  query: string;
  rows: MenuRow[];
  highlighted: number;
  /** The upper left corner of the caret in the window. */
  position: { x: number; y: number };
  onHighlight(index: number): void;
  onChoose(row: MenuRow): void;
}

const LINE_HEIGHT = 20;

/**
 * Opens a menu if its sign is before the caret. The field keeps the focus and passes its keys on to the menu. If the
 * user presses Enter while the menu is searching, and the search finds no row, `onLateKey` receives the key. While
 * `isComposing` is true, nothing is chosen.
 */
export function useInlineMenu(
  field: RefObject<RichTextInputHandle | null>,
  menus: readonly InlineMenu[],
  onLateKey?: (event: KeyboardEvent) => void,
  isComposing = false,
) {
  const id = useId();
  const [trigger, setTrigger] = useState<(Trigger & Pick<OpenMenu, 'position'>) | null>(null);
  // The highlight is stored by key, so that it stays on its row when other rows arrive.
  const [highlightedKey, setHighlightedKey] = useState<string>();
  const [earlyKey, setEarlyKey] = useState<EarlyKey | null>(null);
  const triggered = trigger && menus[trigger.menuIndex];
  const rows = triggered ? triggered.rows(trigger.query) : [];
  const menu = triggered && isShown(triggered, trigger.query, rows) ? triggered : null;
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

  const reset = () => follow(null);

  /**
   * Closes the menu. If the user has already pressed a key to choose a row, but the search is still running, the menu
   * stays open until the search has ended.
   */
  function close() {
    if (!earlyKey) reset();
  }

  function handleEdit(value: string, caret: number) {
    if (earlyKey) return;
    const found = findTrigger(menus, value, caret);
    if (!found || !field.current) return reset();
    follow({ ...found, position: positionOfCaret(field.current, value.slice(0, caret)) });
  }

  function onChoose(row: MenuRow) {
    field.current?.finishWord();
    if (trigger && field.current) field.current.replace(applyChoice(field.current.value, trigger, row));
    reset();
    row.onChoose?.();
  }

  /** Applies the key to the text as it was when the key was pressed, and then adds the text that was typed since. */
  function carryOut({ event, state }: EarlyKey) {
    const input = field.current;
    if (!input) return;
    const typed = typedSince(state, input.value);
    if (input.value !== state.value) input.replace(state);
    const row = rows[highlighted];
    if (row) onChoose(row);
    else {
      reset();
      if (event.key === 'Enter') onLateKey?.(event);
    }
    if (typed) input.replace(replaceSpan(input.value, input.selection, typed));
  }

  const carryOutEarlyKey = useEffectEvent(() => earlyKey && carryOut(earlyKey));
  const isWaiting = isComposing || menu?.isSearching === true;
  useEffect(() => {
    if (!isWaiting) carryOutEarlyKey();
  }, [isWaiting]);

  /** Returns true if the menu has handled the key. */
  function handleKeyDown(event: KeyboardEvent): boolean {
    if (!menu) return false;
    const { key } = event;
    const row = rows[highlighted];
    const isChoice = (key === 'Enter' || key === 'Tab') && !event.shiftKey;
    if (isChoice && earlyKey && field.current && typedSince(earlyKey.state, field.current.value)) {
      carryOut(earlyKey);
      return false; // this later key is meant for the text that was typed after the early key
    }
    if (key === 'Escape') reset();
    else if (row && isChoice) onChoose(row);
    else if (row && key === 'ArrowDown') onHighlight(highlighted + 1);
    else if (row && key === 'ArrowUp') onHighlight(highlighted - 1);
    // An Enter that was meant to choose a file must not send the unfinished name.
    else if (isChoice && menu.isSearching && field.current) {
      const { value, selection } = field.current;
      setEarlyKey(earlyKey ?? { event, state: { value, selection } });
    } else return false;
    event.preventDefault();
    return true;
  }

  const open: OpenMenu | null =
    trigger && menu
      ? { id, menu, query: trigger.query, rows, highlighted, position: trigger.position, onHighlight, onChoose }
      : null;
  const fieldProps = open &&
    rows.length > 0 && { 'aria-controls': id, 'aria-activedescendant': `${id}-${highlighted}` };
  return { open, fieldProps, handleEdit, handleKeyDown, close, reset };
}

function positionOfCaret(field: RichTextInputHandle, textBefore: string): OpenMenu['position'] {
  const caret = field.getCaretRect();
  if (caret && caret.x > 0) return { x: caret.x, y: caret.y };
  const { x, y } = field.getBoundingClientRect();
  return { x, y: y + textBefore.split('\n').length * LINE_HEIGHT };
}
