/*
 * Runs the hook with a mocked `save` and checks two things: which changes reach `save`, and what
 * the form shows before, during and after saving. The tests start a save with `saveAll` or
 * `leave`, or by unmounting. The mock is shared by all tests, so it is reset before each one.
 */
import { act, renderHook } from '@testing-library/react';
import { toast } from 'sonner';
import { beforeEach, expect, test, vi } from 'vitest';
import { createEditsAtom } from '@/atoms/edits.ts';
import { saveAll } from '@/lib/waiting-saves.ts';
import { useEditedFields } from './use-edited-fields.ts';

interface Fields {
  name: string;
  text: string;
}

const save = vi.fn(async (_changes: Partial<Fields>, _read: Partial<Fields>) => {});
/**
 * Each call gets its own atom unless one is passed in. Passing the same atom twice imitates a form
 * that closes and opens again.
 */
const open = (stored: Fields, editsAtom = createEditsAtom<Fields>()) =>
  renderHook((stored: Fields) => useEditedFields({ editsAtom, stored, save, failureTitle: 'Not saved' }), {
    initialProps: stored,
  });

beforeEach(() => {
  save.mockReset();
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

test('each save sends the changes since the last one, together with the values before them', async () => {
  const { result, rerender } = open({ name: 'A', text: 'one' });
  act(() => result.current.change({ text: 'one two' }));
  // The real `finish` is assigned only when `save` runs. So `saveAll` must call `save` before
  // `finish()` below, or the promise would never resolve.
  let finish = () => {};
  save.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
  const first = saveAll();
  act(() => result.current.change({ text: 'one two three' }));
  finish();
  await act(() => first);
  // `name` was not edited and follows the stored value, while `text` is still being edited and
  // keeps the typed text.
  rerender({ name: 'B', text: 'from elsewhere' });
  expect(result.current.form).toEqual({ name: 'B', text: 'one two three' });

  await act(() => result.current.leave());
  expect(save.mock.calls).toEqual([
    [{ text: 'one two' }, { text: 'one' }],
    [{ text: 'one two three' }, { text: 'one two' }],
  ]);
  expect(result.current.form).toEqual({ name: 'B', text: 'from elsewhere' });
});

test('a field that is left during a save shows the typed text until the save has ended', async () => {
  const { result } = open({ name: 'A', text: 'one' });
  act(() => result.current.change({ text: 'two' }));
  let finish = () => {};
  save.mockImplementationOnce(() => new Promise((resolve) => (finish = resolve)));
  const saved = saveAll();
  let left = Promise.resolve();
  // `void` keeps `act` from waiting for `left`, which stays pending until `finish()` is called
  // further down.
  await act(async () => void (left = result.current.leave()));
  expect(result.current.form).toEqual({ name: 'A', text: 'two' });
  finish();
  await act(() => Promise.all([saved, left]));
  expect(result.current.form).toEqual({ name: 'A', text: 'one' }); // as it is stored in this test
});

test('text that could not be saved stays in the form and is sent with the next save', async () => {
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  const { result } = open({ name: 'A', text: 'one' });
  save.mockRejectedValueOnce(new Error('The disk is full'));
  act(() => result.current.change({ text: 'two' }));
  // The failed save puts 'one' back as the value read before the change. The field therefore still
  // counts as unsaved, and the next save sends the same pair again.
  await act(() => result.current.leave());
  expect(told).toHaveBeenCalledOnce();
  expect(result.current.form).toEqual({ name: 'A', text: 'two' });
  await act(saveAll);
  expect(save).toHaveBeenLastCalledWith({ text: 'two' }, { text: 'one' });
  expect(save).toHaveBeenCalledTimes(2);
});

test('a form that opens again shows the text that could not be saved, and no later save brings it back', async () => {
  vi.spyOn(toast, 'error').mockReturnValue('');
  const editsAtom = createEditsAtom<Fields>();
  const first = open({ name: 'A', text: 'one' }, editsAtom);
  save.mockRejectedValue(new Error('The disk is full'));
  act(() => first.result.current.change({ text: 'two' }));
  // Unmounting saves the edits as `leave` does. This save fails, so the text stays in the atom.
  first.unmount();
  await act(saveAll);

  const second = open({ name: 'A', text: 'one' }, editsAtom);
  expect(second.result.current.form).toEqual({ name: 'A', text: 'two' });
  // Removes the lasting rejection and the calls recorded so far, so that the last check sees only
  // the saves of the second form.
  save.mockReset();
  act(() => second.result.current.change({ text: 'three' }));
  await act(() => second.result.current.leave());
  await act(saveAll);
  expect(save.mock.calls).toEqual([[{ text: 'three' }, { text: 'one' }]]);
});
