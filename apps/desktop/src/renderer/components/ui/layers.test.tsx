/*
 * Tests the keyboard and closing behaviour of the rename dialog, the confirm host and the context
 * menu as rendered in the DOM. Dialogs are wrapped in `ModalProvider`, and callbacks are mocks
 * whose call counts show which way a dialog closed. The menu tests also depend on one window
 * listener that is added once for all tests here, whereas the rendered tree is removed after each
 * test.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { ModalProvider } from '@/context/modal.tsx';
import { moveInMenu } from '@/lib/menu-keys.ts';
import { confirm, ConfirmHost } from './confirm.tsx';
import { RenameDialog } from './rename-dialog.tsx';
import {
  ContextMenu,
  ContextMenuTrigger,
  StyledContextMenuContent,
  StyledContextMenuItem,
} from './styled-context-menu.tsx';

afterEach(cleanup);
// Registered for the capture phase, so it sees a key before the handlers inside the menu do.
window.addEventListener('keydown', moveInMenu, true);

const press = (key: string) => fireEvent.keyDown(document.activeElement ?? document.body, { key });
const focused = () => document.activeElement?.textContent;

test.each([
  ['Enter renames', '見積もり', {}, 1],
  ['Enter that ends a composition does not rename', '見積もり', { isComposing: true }, 0],
  ['Enter on a blank name does not rename', ' \u3000', {}, 0],
  ['Enter on an unchanged name does not rename', '見積もり', {}, 0, false],
])('%s', (_, value, key, calls, isTyped = true) => {
  const onSubmit = vi.fn();
  render(
    <RenameDialog
      open
      title="名前"
      value={value}
      onSubmit={onSubmit}
      onOpenChange={() => {}}
      onValueChange={() => {}}
    />,
    { wrapper: ModalProvider },
  );
  const field = screen.getByRole('textbox');
  // Only marks the name as typed. `onValueChange` does nothing here, so the dialog keeps the value
  // from the table.
  if (isTyped) fireEvent.change(field, { target: { value: 'x' } });
  fireEvent.keyDown(field, { key: 'Enter', ...key });
  expect(onSubmit).toHaveBeenCalledTimes(calls);
});

test.each([
  ['×', () => fireEvent.click(screen.getByText('Close')), 1],
  ['Cancel', () => fireEvent.click(screen.getByText('Cancel')), 0],
  ['Escape', () => fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Escape' }), 0],
])('%s closes the dialog for a new name, and only × saves the name', (_, close, calls) => {
  const [onSubmit, onOpenChange] = [vi.fn(), vi.fn()];
  const props = { open: true, title: '名前', value: '見積もり', onSubmit, onOpenChange, onValueChange: () => {} };
  render(<RenameDialog {...props} />, { wrapper: ModalProvider });
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'x' } });
  close();
  // Exactly one callback runs: × gives [1, 0], Cancel and Escape give [0, 1].
  expect([onSubmit, onOpenChange].map((call) => call.mock.calls.length)).toEqual([calls, 1 - calls]);
});

test('questions are asked one after the other, and Escape means no', async () => {
  render(<ConfirmHost />, { wrapper: ModalProvider });
  const answers: Promise<boolean>[] = [];
  // Both questions are asked before either is answered, so the second has to wait for the first.
  act(() => void answers.push(confirm({ title: 'first' }), confirm({ title: 'second', confirmLabel: '削除' })));
  fireEvent.keyDown(screen.getByText('first'), { key: 'Escape' });
  fireEvent.click(screen.getByText('削除'));
  expect(await Promise.all(answers)).toEqual([false, true]);
});

test("an item's key runs it once and closes the menu, unless a modifier is held", () => {
  const onClick = vi.fn();
  render(
    <ContextMenu>
      <ContextMenuTrigger>row</ContextMenuTrigger>
      <StyledContextMenuContent>
        <StyledContextMenuItem shortcut="D" onClick={onClick}>
          削除
        </StyledContextMenuItem>
      </StyledContextMenuContent>
    </ContextMenu>,
  );
  fireEvent.contextMenu(screen.getByText('row'));
  // The menu must stay open after this key, because the next press looks it up again.
  fireEvent.keyDown(screen.getByRole('menu'), { key: 'd', ctrlKey: true });
  expect(onClick).not.toHaveBeenCalled();
  fireEvent.keyDown(screen.getByRole('menu'), { key: 'd' });
  expect(onClick).toHaveBeenCalledOnce();
  expect(screen.queryByRole('menu')).toBeNull();
});

test('quick arrow keys in a menu all count, and skip what is disabled', () => {
  render(
    <ContextMenu>
      <ContextMenuTrigger>row</ContextMenuTrigger>
      <StyledContextMenuContent>
        {['名前を変更', '共有', 'アーカイブ', '削除'].map((name) => (
          <StyledContextMenuItem key={name} disabled={name === '共有'}>
            {name}
          </StyledContextMenuItem>
        ))}
      </StyledContextMenuContent>
    </ContextMenu>,
  );
  fireEvent.contextMenu(screen.getByText('row'));
  // Nothing waits between the presses, so each must move the focus before the next is sent. They
  // reach 名前を変更, アーカイブ and 削除.
  for (let count = 0; count < 3; count++) press('ArrowDown');
  expect(focused()).toBe('削除');
  // Down on the last entry must not wrap to the first, or the Up after it would not end on アーカイブ.
  press('ArrowDown');
  press('ArrowUp');
  expect(focused()).toBe('アーカイブ');
  press('Home');
  press('ArrowDown');
  expect(focused()).toBe('アーカイブ');
  press('End');
  expect(focused()).toBe('削除');
});
