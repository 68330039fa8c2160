/*
 * Renders a small list of buttons around the hook and checks where keys lead and which callbacks
 * they reach. The active item is read from `aria-current`, and a key counts as handled if its
 * default action was prevented.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { itemElementId, type RovingOptions, useRovingTabIndex } from './use-roving-tab-index.ts';

// Without this, buttons of earlier tests could stay in the document, and `getByRole` throws when
// it finds several matches.
afterEach(cleanup);

const IDS = ['a', 'b', 'c'];

/**
 * `selectedId` stays fixed while keys move the active item. The buttons need `itemElementId`,
 * because the hook looks up elements by that id to focus them.
 */
function List(options: Partial<RovingOptions>) {
  const { activeId, onKeyDown } = useRovingTabIndex({ ids: IDS, selectedId: 'a', ...options });
  return IDS.map((id) => (
    <button key={id} type="button" id={itemElementId(id)} aria-current={id === activeId} onKeyDown={onKeyDown}>
      {id}
    </button>
  ));
}

const activeItem = () => screen.getByRole('button', { current: true });

/** Returns whether the list has handled the key. */
const press = (keys: string) =>
  !fireEvent.keyDown(activeItem(), { key: keys.replace('Shift+', ''), shiftKey: keys.startsWith('Shift+') });

// At an edge without wrapping, the item stays but the key is still taken. With `initialIndex` 9,
// the index is clamped to 2, which is "c", so ArrowUp leads to "b".
test.each<[string, Partial<RovingOptions>, string, boolean]>([
  ['ArrowUp', {}, 'c', true],
  ['ArrowDown', { selectedId: 'c' }, 'a', true],
  ['Shift+ArrowDown', { selectedId: 'c' }, 'c', true],
  ['Shift+ArrowUp', {}, 'a', true],
  ['ArrowUp', { wrap: false }, 'a', true],
  ['ArrowDown', { wrap: false, selectedId: 'c' }, 'c', true],
  ['ArrowRight', {}, 'a', false],
  ['ArrowRight', { orientation: 'horizontal' }, 'b', true],
  ['ArrowDown', { orientation: 'horizontal' }, 'a', false],
  ['ArrowLeft', { orientation: 'both' }, 'c', true],
  ['ArrowUp', { selectedId: null, initialIndex: 9 }, 'b', true],
  ['End', { enabled: false }, 'a', false],
  ['Enter', {}, 'a', true],
  ['Delete', {}, 'a', false],
  ['ContextMenu', {}, 'a', false],
])('%s with %o leads to %s, taken: %s', (keys, options, id, isTaken) => {
  render(<List {...options} />);
  expect(press(keys)).toBe(isTaken);
  expect(activeItem().textContent).toBe(id);
});

test('each key calls its own callback, and the focus moves only if `moveFocus` is true', () => {
  const calls: string[] = [];
  const note = (name: string) => (id: string) => calls.push(`${name} ${id}`);
  const callbacks = {
    onNavigate: note('navigate'),
    onExtendSelection: note('extend'),
    onActivate: note('activate'),
    onDelete: note('delete'),
    onContextMenu: note('menu'),
  };
  const { rerender } = render(<List {...callbacks} />);
  // Seven keys give five calls: Home stays on "a", which is already active and selected, and F10
  // without Shift has no command.
  for (const keys of ['Home', 'ArrowDown', 'Shift+End', ' ', 'Backspace', 'F10', 'Shift+F10']) press(keys);
  expect(calls).toEqual(['navigate b', 'extend c', 'activate c', 'delete c', 'menu c']);
  expect(document.activeElement?.textContent).toBe('c');

  // The same list keeps "c" active, so ArrowUp leads to "b" while the focus stays behind on "c".
  rerender(<List moveFocus={false} />);
  press('ArrowUp');
  expect([activeItem().textContent, document.activeElement?.textContent]).toEqual(['b', 'c']);
});
