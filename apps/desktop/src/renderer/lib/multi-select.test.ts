/*
 * Checks the selection steps as pure functions: each row chains some of them, and the test
 * compares the selected ids and the primary item of the final state.
 */
import { expect, test } from 'vitest';
import * as steps from './multi-select.ts';

const items = [...'abcde'];
const from = (id: string) => steps.singleSelect(id, items.indexOf(id));

// For the moved anchor, `b` was stored with index 1, but the reversed list has `d` there. The
// anchor is looked up again at index 3, and the range to 4 gives `ba`.
test.each<[string, steps.MultiSelectState, string, string | null]>([
  ['a toggle adds', steps.toggleSelect(from('a'), 'c', 2), 'ac', 'c'],
  ['a toggle removes the primary', steps.toggleSelect(steps.selectAll(items), 'a', 0), 'bcde', 'b'],
  ['a toggle keeps the last one', steps.toggleSelect(from('a'), 'a', 0), 'a', 'a'],
  ['a range goes backwards, and not beyond the list', steps.rangeSelect(from('c'), -5, items), 'abc', 'a'],
  ['a range shrinks around its anchor', steps.rangeSelect(steps.rangeSelect(from('c'), 9, items), 3, items), 'cd', 'd'],
  ['a range begins at the last toggle', steps.rangeSelect(steps.toggleSelect(from('a'), 'd', 3), 2, items), 'cd', 'c'],
  ['a range follows an anchor that has moved', steps.rangeSelect(from('b'), 4, items.toReversed()), 'ba', 'a'],
  ['a range without its anchor', steps.rangeSelect(from('a'), 2, items.slice(1)), 'd', 'd'],
  ['clearing keeps the primary', steps.clearMultiSelect(steps.rangeSelect(from('a'), 2, items)), 'c', 'c'],
  ['removing all', steps.removeFromSelection(steps.selectAll(items), items), '', null],
])('%s', (_, { selectedIds, selected }, all, primary) => {
  // A set keeps insertion order, so the joined text also checks the order of the ids.
  expect([[...selectedIds].join(''), selected]).toEqual([all, primary]);
});
