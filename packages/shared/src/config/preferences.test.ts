import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  formatPreferencesDisplay,
  formatPreferencesForPrompt,
  getPreferencesPath,
  loadPreferences,
  updatePreferences,
} from './preferences.ts';

const file = getPreferencesPath();
const write = (content: unknown) =>
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
const stored = () => JSON.parse(readFileSync(file, 'utf8'));

beforeEach(() => mkdirSync(dirname(file), { recursive: true }));
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(dirname(file), { recursive: true });
});

test('a change replaces the given parts, and keeps other fields that a person added', () => {
  write({ name: 'Aki', notes: ['a', 'b'], pet: 'cat', location: { city: 'Kobe', country: 'Japan' } });
  const saved = updatePreferences({ language: 'ja', location: { city: 'Tokyo' }, diffViewer: { diffStyle: 'split' } });
  expect(saved).toMatchObject({ name: 'Aki', language: 'ja', location: { city: 'Tokyo', country: 'Japan' } });
  updatePreferences({ diffViewer: { disableBackground: true } });
  expect(stored()).toMatchObject({ notes: ['a', 'b'], pet: 'cat', updatedAt: expect.any(Number) });
  expect(stored().diffViewer).toEqual({ diffStyle: 'split', disableBackground: true });
});

test('a damaged file counts as empty, and is kept when a new one is written', () => {
  write('{"notes": "long and ');
  expect(loadPreferences()).toEqual({});
  updatePreferences({ name: 'Aki' });
  const kept = readdirSync(dirname(file)).filter((name) => name.startsWith('preferences.json.broken-'));
  expect(kept).toHaveLength(1);
});

const HEADING = '## User Preferences - User has explicitly set these preferences, so adhere to them\n\n';

test.each([
  [{ diffViewer: { diffStyle: 'split' } }, ''],
  [{ name: 'Aki' }, `${HEADING}- Name: Aki\n`],
  [{ location: {} }, HEADING],
  [
    { timezone: 'Asia/Tokyo', location: { country: 'Japan', city: 'Kobe' }, language: 'ja', notes: 'Short answers.' },
    `${HEADING}- Timezone: Asia/Tokyo\n- Location: Kobe, Japan\n- Preferred language: ja\n\n### Notes about this user\nShort answers.\n`,
  ],
  [{ name: 5, location: 'Kobe', notes: { a: 1 }, language: 'ja' }, `${HEADING}- Preferred language: ja\n`],
  [['Aki'], ''],
])('the prompt says of %j', (preferences, text) => {
  write(preferences);
  expect(formatPreferencesForPrompt()).toBe(text);
});

test('the summary for the user shows which preferences are set', () => {
  write({ location: {} });
  expect(formatPreferencesDisplay()).toContain('\n\n**Status:** Nothing saved yet.\n\n**How to update:**');
  write({ location: { city: 'Kobe' }, notes: 'Short answers.' });
  const profile =
    '- Name: (not set)\n- Timezone: (not set)\n- Location: Kobe\n- Language: (not set)\n\n**Notes**\nShort answers.';
  expect(formatPreferencesDisplay()).toContain(`\n\n${profile}\n\n**How to update:**`);
});
