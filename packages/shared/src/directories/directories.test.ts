import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => vi.resetModules());

const legacy = join(homedir(), '.zorva-agent');

test.each([
  [
    'an instance with another configuration folder has its own credentials, window positions and workspaces',
    '/other',
    '/other/.zorva-agent',
  ],
  ['without the variable, the usual places are used', '', legacy],
  ['naming the usual folder in the variable changes nothing', join(homedir(), '.tolvan-rudozivori/'), legacy],
])('%s', async (_, configDir, folder) => {
  vi.stubEnv('TOLVAN_CONFIG_DIR', configDir);
  const { DEFAULT_WORKSPACES_DIR, getCredentialsPath, LEGACY_CONFIG_DIR, WINDOW_STATE_FILE } =
    await import('./index.ts');
  expect([DEFAULT_WORKSPACES_DIR, WINDOW_STATE_FILE, getCredentialsPath()]).toEqual(
    ['workspaces', 'window-state.json', 'credentials.enc'].map((name) => join(folder, name)),
  );
  expect(LEGACY_CONFIG_DIR).toBe(legacy);
});
