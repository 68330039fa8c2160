/*
 * Runs the status operations against a real configuration file in a new folder for each test.
 * `beforeEach` writes the built-in statuses first, so each test starts from five entries with the
 * orders 0 to 4. Results are read back through `listStatuses`, which shows what was saved and not
 * only what was returned.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createStatus, deleteStatus, reorderStatuses, resetToDefaults, updateStatus } from './operations.ts';
import { getDefaultStatusConfig, listStatuses, STATUS_CONFIG_FILE } from './storage.ts';

let root: string;
const create = (label: string) => createStatus(root, { label, category: 'open' });

beforeEach(() => {
  root = mkdtempSync(join(homedir(), 'workspace-'));
  resetToDefaults(root);
});

test('a new status gets a valid, free id and the last place', () => {
  // The highest built-in order is 4, so the first new status gets 5. Labels without usable
  // characters share the base "status" and are then numbered.
  const labels = ['Blocked', 'Blocked', '  In Review!! ', '保留', '確認中', `${'a'.repeat(29)} b`];
  expect(labels.map(create).map(({ id, order }) => [id, order])).toEqual([
    ['blocked', 5],
    ['blocked-2', 6],
    ['in-review', 7],
    ['status', 8],
    ['status-2', 9],
    ['a'.repeat(29), 10],
  ]);
  resetToDefaults(root);
  expect(listStatuses(root)).toEqual(getDefaultStatusConfig().statuses);
});

test('statuses are changed, reordered and deleted', () => {
  create('Blocked');
  updateStatus(root, 'todo', { label: 'Next', category: 'open', icon: '📌' });
  // An `undefined` field means "keep", so the pin set one line earlier must survive.
  updateStatus(root, 'todo', { color: 'info', icon: undefined });
  reorderStatuses(root, ['done', 'todo']);
  deleteStatus(root, 'blocked');
  expect(listStatuses(root).map(({ id }) => id)).toEqual(['backlog', 'done', 'todo', 'needs-review', 'cancelled']);
  expect(listStatuses(root)[2]).toMatchObject({ label: 'Next', icon: '📌', color: 'info' });
});

// The last case has already given "done" a new order in memory when "none" throws.
test.each([
  ["Status 'none' not found", () => updateStatus(root, 'none', {})],
  ['Cannot change category of fixed status', () => updateStatus(root, 'todo', { label: 'X', category: 'closed' })],
  ["Cannot delete fixed status 'done'", () => deleteStatus(root, 'done')],
  ["Cannot delete default status 'backlog'. Modify it instead.", () => deleteStatus(root, 'backlog')],
  ['Invalid status ID: none', () => reorderStatuses(root, ['done', 'none'])],
])('%s, and nothing is written', (message, operation) => {
  const before = readFileSync(join(root, STATUS_CONFIG_FILE), 'utf8');
  expect(operation).toThrow(message);
  expect(readFileSync(join(root, STATUS_CONFIG_FILE), 'utf8')).toBe(before);
});
