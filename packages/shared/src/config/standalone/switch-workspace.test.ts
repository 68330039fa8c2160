import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ensureConfigDir } from '../config-dir.ts';
import { getColorTheme, setColorTheme } from '../settings.ts';
import { saveConfig } from '../stored-config.ts';
import { addWorkspace, getActiveWorkspace } from '../workspace-list.ts';
import { switchWorkspaceAtomic } from './switch-workspace.ts';

test('switching keeps changes that are saved in the meantime', async () => {
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  addWorkspace({ name: 'one', rootPath: join(homedir(), 'one') });
  const two = addWorkspace({ name: 'two', rootPath: join(homedir(), 'two') });
  const switching = switchWorkspaceAtomic(two.id);
  setColorTheme('nord');
  expect(await switching).toMatchObject({
    workspace: { id: two.id, lastAccessedAt: expect.any(Number) },
    session: { workspaceRootPath: two.rootPath },
  });
  expect(getActiveWorkspace()?.id).toBe(two.id);
  expect(getColorTheme()).toBe('nord');
  expect(await switchWorkspaceAtomic('none')).toBeNull();
});
