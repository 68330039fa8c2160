import { useEffect, useEffectEvent, useId, useState, type KeyboardEvent, type RefObject } from 'react';
import type { RichTextInputHandle } from '../rich-text-input.tsx';
import { replaceSpan, typedSince, type FieldState } from '../field/pieces.ts';
import { applyChoice, findTrigger, isShown, type InlineMenu, type MenuRow, type Trigger } from './inline-menu.ts';

/** A key that chooses, pressed while the menu was still looking for its rows, and the text at that moment. */
interface EarlyKey {
  event: KeyboardEvent;
  state: FieldState;
}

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
 * `onLateKey` gets back an Enter for which the menu has found nothing. Nothing is chosen while a word `isComposing`.
 */
export function useInlineMenu(
  field: RefObject<RichTextInputHandle | null>,
  menus: readonly InlineMenu[],
  onLateKey?: (event: KeyboardEvent) => void,
  isComposing = false,
) {
  const id = useId();
  const [trigger, setTrigger] = useState<(Trigger & Pick<OpenMenu, 'position'>) | null>(null);
  // By its key, so that a row stays under the highlight when others arrive.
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

  /** A key that waits for the rows stays in force. */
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

  /** Acts on the text as it was when the key was pressed. What was typed since then follows. */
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

  /** True when the key was the menu's. */
  function handleKeyDown(event: KeyboardEvent): boolean {
    if (!menu) return false;
    const { key } = event;
    const row = rows[highlighted];
    const isChoice = (key === 'Enter' || key === 'Tab') && !event.shiftKey;
    if (isChoice && earlyKey && field.current && typedSince(earlyKey.state, field.current.value)) {
      carryOut(earlyKey);
      return false; // the key belongs to what was typed since
    }
    if (key === 'Escape') reset();
    else if (row && isChoice) onChoose(row);
    else if (row && key === 'ArrowDown') onHighlight(highlighted + 1);
    else if (row && key === 'ArrowUp') onHighlight(highlighted - 1);
    // An Enter that was meant for a file must not send half of its name.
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
