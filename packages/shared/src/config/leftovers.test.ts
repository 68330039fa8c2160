import { readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getCredentialManager } from '../credentials/index.ts';
import { CONFIG_DIR, LEGACY_CONFIG_DIR } from '../directories/index.ts';
import { ensureConfigDir, setSessionDraft, updatePreferences } from './index.ts';

test.each([
  ['drafts.json', () => setSessionDraft('a', 'text')],
  ['preferences.json', () => updatePreferences({ name: 'Aki' })],
])(
  'writing %s keeps a copy of an invalid file, and removes old temporary files of interrupted writes',
  (name, write) => {
    ensureConfigDir();
    const [old, young] = [`${name}.0123456789ab.tmp`, `${name}.ba9876543210.tmp`];
    for (const file of [name, old, young]) writeFileSync(join(CONFIG_DIR, file), '["my notes"]');
    utimesSync(join(CONFIG_DIR, old), 1, 1);
    write();
    const others = readdirSync(CONFIG_DIR).filter((file) => file.startsWith(`${name}.`));
    expect(others).toEqual([young, expect.stringContaining('.broken-')]);
    expect(readFileSync(join(CONFIG_DIR, String(others[1])), 'utf8')).toBe('["my notes"]');
  },
);

test('signing out also deletes all copies of the credentials', async () => {
  await getCredentialManager().setLlmApiKey('a', 'key');
  for (const ending of ['tmp', '0123456789ab.tmp', 'unreadable-1']) {
    writeFileSync(join(LEGACY_CONFIG_DIR, `credentials.enc.${ending}`), 'sealed');
  }
  await getCredentialManager().clearAll();
  expect(readdirSync(LEGACY_CONFIG_DIR).filter((name) => name.startsWith('credentials.enc'))).toEqual([]);
});
