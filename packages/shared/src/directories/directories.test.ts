import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => vi.resetModules());

const legacy = join(homedir(), '.zorva-agent');

test.each([
  ['an instance of its own has its own credentials, windows and workspaces', '/other', '/other/.zorva-agent'],
  ['without the variable they lie where they always did', '', legacy],
  ['the usual folder, named, is no other instance', join(homedir(), '.tolvan-rudozivori/'), legacy],
])('%s', async (_, configDir, folder) => {
  vi.stubEnv('TOLVAN_CONFIG_DIR', configDir);
  const { DEFAULT_WORKSPACES_DIR, getCredentialsPath, LEGACY_CONFIG_DIR, WINDOW_STATE_FILE } =
    await import('./index.ts');
  expect([DEFAULT_WORKSPACES_DIR, WINDOW_STATE_FILE, getCredentialsPath()]).toEqual(
    ['workspaces', 'window-state.json', 'credentials.enc'].map((name) => join(folder, name)),
  );
  expect(LEGACY_CONFIG_DIR).toBe(legacy);
});
