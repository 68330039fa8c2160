/*
 * Runs `listViews` and `saveViews` against real folders and compares the returned views with the
 * JSON left on disk. `beforeEach` gives each test a fresh folder, so a test starts without a views
 * file and writes what it needs first.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { LABEL_CONFIG_FILE } from '../labels/index.ts';
import * as utils from '../utils/index.ts';
import { getDefaultViews, listViews, saveViews, VIEWS_FILE } from './storage.ts';

/**
 * Taken before any spy exists, so the mock below can call the real writer instead of calling
 * itself without end.
 */
const { readJsonFileSync, writeJsonFileSync } = utils;
const urgent = { id: 'view-urgent', name: 'Urgent', expression: 'isFlagged', note: 'mine' };
/**
 * The migration turns the prefix `smart-` into `view-`, so this entry comes back equal to
 * `urgent`, with the unknown field `note` intact.
 */
const oldLabels = { version: 1, labels: [], smartLabels: [{ ...urgent, id: 'smart-urgent' }] };
let root: string;
let file: string;

beforeEach(() => {
  vi.restoreAllMocks();
  root = mkdtempSync(join(homedir(), 'workspace-'));
  // `seedDefaults` writes the built-in views only if `hasEntries` accepts the folder, so the
  // folder must not be empty.
  writeFileSync(join(root, 'config.json'), '{}');
  file = join(root, VIEWS_FILE);
});

test('a new workspace has the built-in views, and all of them can be deleted', () => {
  listViews(root);
  expect(readJsonFileSync(file)).toEqual({ version: 1, views: getDefaultViews() });
  saveViews(root, []);
  expect(listViews(root)).toEqual([]);
});

test('smart labels of earlier versions become views', () => {
  writeJsonFileSync(join(root, LABEL_CONFIG_FILE), oldLabels);
  expect(listViews(root)).toEqual([urgent]);
  expect(readJsonFileSync(join(root, LABEL_CONFIG_FILE))).toEqual({ version: 1, labels: [] });
});

test('migrated views are kept even if the label file cannot be written', () => {
  writeJsonFileSync(join(root, LABEL_CONFIG_FILE), oldLabels);
  // Only the views file can be written. The migration saves it before it touches the label file,
  // so the failure loses nothing.
  vi.spyOn(utils, 'writeJsonFileSync').mockImplementation((target, value) => {
    if (target !== file) throw new Error('EACCES');
    return writeJsonFileSync(target, value);
  });
  expect(listViews(root)).toEqual([urgent]);
  expect(readJsonFileSync(file)).toEqual({ version: 1, views: [urgent] });
  expect(readJsonFileSync(join(root, LABEL_CONFIG_FILE))).toEqual(oldLabels);
});

test('entries that are not views are not listed, but kept when saving', () => {
  // Neither passes `viewSchema`: one is null, the other has no `expression`.
  const strangers = [null, { id: 'half', name: 'Half' }];
  writeJsonFileSync(file, { version: 1, comment: 'mine', views: [strangers[0], urgent, strangers[1]] });
  expect(listViews(root)).toEqual([urgent]);
  saveViews(root, []);
  expect(readJsonFileSync(file)).toEqual({ version: 1, comment: 'mine', views: strangers });
});

test('an invalid colour or description is left out of a listed view', () => {
  const spoilt = [null, 5, []].map((wrong) => ({ ...urgent, color: wrong, description: wrong }));
  writeJsonFileSync(file, { views: spoilt });
  expect(listViews(root)).toEqual([urgent, urgent, urgent]);
});

// Broken JSON, a wrong top level and a `views` that is no list all count as damage.
test.each(['{ "views": [', '[]', '{ "views": {} }'])('%s gives the built-in views and is not overwritten', (text) => {
  writeFileSync(file, text);
  expect(listViews(root)).toEqual(getDefaultViews());
  expect(() => saveViews(root, [urgent])).toThrow('views.json が壊れています');
  expect(readFileSync(file, 'utf8')).toBe(text);
});
