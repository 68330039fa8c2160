/*
 * Runs the operations that edit the label tree on a new workspace folder for each test, and reads
 * the result back through `storage.ts`. The folder has no labels file at first, so the operations
 * start from the default labels. The last two tests need no folder, because they change plain
 * lists of entries.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LabelConfig } from '@zorva-agent/core';
import { beforeEach, expect, test } from 'vitest';
import { getDefaultLabelConfig } from './config.ts';
import { removeLabelAt, setLabelValueAt, toggleLabel } from './entries.ts';
import { createLabel, deleteLabel, moveLabel, reorderLabels, updateLabel } from './operations.ts';
import { getLabel, listLabels } from './storage.ts';

let root: string;
/**
 * Writes a tree as text, such as 'content(research)'. A label with an empty list of children would
 * appear as 'content()', so leftover lists are visible too.
 */
const outline = (labels: LabelConfig[] = listLabels(root)): string =>
  labels.map(({ id, children }) => (children ? `${id}(${outline(children)})` : id)).join(' ');

beforeEach(() => {
  root = mkdtempSync(join(homedir(), 'workspace-'));
});

test('a new label gets an id that is free in the whole tree', () => {
  // 'bug' already exists below 'development', so the new ones become bug-2 and bug-3 although
  // their parent is another label. The last two names leave nothing usable for an id and fall back
  // to 'label'.
  for (const name of ['Bug', 'Bug', 'Front End / UI', '急ぎ', '重要']) createLabel(root, { name, parentId: 'project' });
  expect(outline()).toContain('project(bug-2 bug-3 front-end-ui label label-2)');
});

test('an empty value type removes the value type of a label', () => {
  updateLabel(root, 'priority', { name: 'Rank', valueType: '' });
  expect(getLabel(root, 'priority')).toEqual({ id: 'priority', name: 'Rank', color: expect.anything() });
});

test('moving, reordering and deleting neither lose nor duplicate other labels', () => {
  moveLabel(root, 'writing', 'bug');
  moveLabel(root, 'design');
  // The first mention of 'project' decides, so it gets place 0 and 'content' place 1. The unlisted
  // siblings all get place 3 and keep their order, because the sort is stable.
  reorderLabels(root, null, ['project', 'content', 'project']);
  expect(outline()).toBe('project content(research) development(code bug(writing) automation) priority design');
  expect(deleteLabel(root, 'bug')).toEqual(['bug', 'writing']);
  expect(outline()).toBe('project content(research) development(code automation) priority design');
});

// A label is not its own descendant, so moving 'content' into itself passes the first check. The
// label is then cut out of the tree in memory, and the search for the parent fails. Nothing has
// been saved at that point.
test.each([
  ["Parent label 'none' not found", () => createLabel(root, { name: 'X', parentId: 'none' })],
  ["Label 'none' not found", () => deleteLabel(root, 'none')],
  ["Parent label 'bug' has no children", () => reorderLabels(root, 'bug', [])],
  ["Invalid label ID for reorder: 'bug'", () => reorderLabels(root, null, ['project', 'bug'])],
  ["Cannot move label 'content' into its own descendant 'writing'", () => moveLabel(root, 'content', 'writing')],
  ["Target parent 'content' not found", () => moveLabel(root, 'content', 'content')],
])('%s, and the tree stays', (message, operation) => {
  expect(operation).toThrow(message);
  expect(listLabels(root)).toEqual(getDefaultLabelConfig().labels);
});

test('a toggle first adds the label to the sessions that lack it, and then removes it from all', () => {
  // 'bug::x' counts as having the label, so only the third session gets a bare 'bug'. The second
  // toggle also drops the value x.
  const given = toggleLabel([['bug::x'], ['bug', 'priority::3'], []], 'bug');
  expect(given).toEqual([['bug::x'], ['bug', 'priority::3'], ['bug']]);
  expect(toggleLabel(given, 'bug')).toEqual([[], ['priority::3'], []]);
});

test('only the given one of two entries with the same label changes', () => {
  const entries = ['issue::A-1', 'issue::A-2'];
  // Both entries have the id 'issue', so only the position can tell them apart.
  expect(setLabelValueAt(entries, 1, 'B')).toEqual(['issue::A-1', 'issue::B']);
  expect(setLabelValueAt(entries, 0)).toEqual(['issue', 'issue::A-2']);
  expect(removeLabelAt(entries, 1)).toEqual(['issue::A-1']);
});
