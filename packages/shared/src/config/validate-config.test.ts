/*
 * Tests the checks of config.json and preferences.json by writing each file and comparing the
 * paths of the reported errors and warnings. Every test starts with an empty configuration folder,
 * so a file that a test does not write is missing.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { CONFIG_DIR } from '../directories/index.ts';
import type { ValidationResult } from '../validation/index.ts';
import { validateConfig, validatePreferences } from './validate-config.ts';

beforeEach(() => {
  rmSync(CONFIG_DIR, { recursive: true, force: true });
  mkdirSync(CONFIG_DIR, { recursive: true });
});

/**
 * `JSON.stringify` leaves out keys whose value is undefined, so a row can remove a key by setting
 * it to undefined.
 */
const write = (name: string, value: unknown) => writeFileSync(join(CONFIG_DIR, name), JSON.stringify(value));
const places = ({ errors, warnings }: ValidationResult) =>
  [errors, warnings].map((list) => list.map(({ path }) => path));

const connection = { slug: 'a', name: 'A', providerType: 'anthropic', authType: 'oauth', createdAt: 1 };
/**
 * This configuration passes without any issue, including the null values and both forms of a
 * model. Each row below replaces whole top-level keys of it.
 */
const config = {
  workspaces: [{ id: 'w', name: 'W', rootPath: '~/w', createdAt: 1 }],
  activeWorkspaceId: 'w',
  activeSessionId: null,
  llmConnections: [{ ...connection, baseUrl: null, models: ['x', { id: 'y' }], defaultModel: null }],
  defaultLlmConnection: 'a',
};

// The last two columns are the paths of the errors and of the warnings. Paths from the schema use
// dots, as in "workspaces.0.createdAt", while those from the later checks use brackets. In the row
// with clashing connections, the second one repeats the slug "a" and also has an authentication
// type that does not suit its provider.
test.each<[string, object, string[], string[]]>([
  ['in order', {}, [], []],
  ['without the key of the session', { activeSessionId: undefined }, ['activeSessionId'], []],
  ['with an unknown active workspace', { activeWorkspaceId: 'x' }, ['activeWorkspaceId'], []],
  ['without workspaces', { workspaces: [] }, [], []],
  ['with a workspace of no time', { workspaces: [{ id: 'w', name: 'W' }] }, ['workspaces.0.createdAt'], []],
  [
    'with connections that clash',
    { llmConnections: [connection, { ...connection, authType: 'none' }], defaultLlmConnection: 'x' },
    ['llmConnections[1].slug'],
    ['llmConnections[1]', 'defaultLlmConnection'],
  ],
  [
    'with a connection that was written by hand',
    { llmConnections: [{ ...connection, name: undefined, createdAt: undefined }] },
    [],
    [],
  ],
  ['with a default and no connections', { llmConnections: undefined }, [], []],
])('a configuration %s', (_, changes, errors, warnings) => {
  write('config.json', { ...config, ...changes });
  expect(places(validateConfig())).toEqual([errors, warnings]);
});

test('missing and unreadable files are reported', () => {
  expect(validateConfig()).toMatchObject({ valid: false, errors: [{ message: 'Config file does not exist' }] });
  expect(validatePreferences()).toMatchObject({ valid: true, warnings: [{ path: '' }] });
  // A folder in place of the file exists but cannot be read as text. It is reported with the same
  // prefix as broken JSON.
  mkdirSync(join(CONFIG_DIR, 'config.json'));
  writeFileSync(join(CONFIG_DIR, 'preferences.json'), '{');
  for (const result of [validateConfig(), validatePreferences()]) {
    expect(result).toMatchObject({ errors: [{ message: expect.stringMatching(/^Invalid JSON: ./) }], warnings: [] });
  }
});

test('valid preferences get suggestions, invalid ones get errors', () => {
  write('preferences.json', {});
  expect(places(validatePreferences())).toEqual([[], ['name', 'timezone']]);
  // The missing time zone gives no suggestion here, because suggestions are made only once the
  // content fits the schema. Null is an error for the city, since an optional field may be absent
  // but not null.
  write('preferences.json', { name: 5, location: { city: null } });
  expect(places(validatePreferences())).toEqual([['name', 'location.city'], []]);
});
