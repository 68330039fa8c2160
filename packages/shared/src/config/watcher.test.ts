import { once } from 'node:events';
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { LoadedSkill, StoredSession } from '@zorva-agent/core';
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { CONFIG_DIR } from '../directories/index.ts';
import { permissionsConfigCache } from '../permissions/index.ts';
import { getSessionFilePath, saveSession } from '../sessions/index.ts';
import { recordLog } from '../utils/test-log.ts';
import { createWorkspaceAtPath } from '../workspaces/index.ts';
import { ensureConfigDir } from './config-dir.ts';
import { addLlmConnection } from './connections.ts';
import { setSpellCheck } from './settings.ts';
import { saveConfig } from './stored-config.ts';
import { ensurePresetThemes } from './themes.ts';
import type { ConfigWatcherCallbacks } from './watcher-callbacks.ts';
import { createConfigWatcher, type ConfigWatcher } from './watcher.ts';

let workspace: string;
let watcher: ConfigWatcher;
/** Every callback with its first argument, in the order of the calls. */
let calls: [name: string, argument: unknown][];

beforeAll(() => {
  ensureConfigDir();
  ensurePresetThemes();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
});

beforeEach(() => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
  createWorkspaceAtPath(workspace, 'Watched');
  calls = [];
  const callbacks: ConfigWatcherCallbacks = new Proxy(
    {},
    {
      get: (_, name) => (argument: unknown) => void calls.push([String(name), argument]),
    },
  );
  watcher = createConfigWatcher(workspace, callbacks);
});

afterEach(() => watcher.stop());

const namesAfter = async (act: () => void, count: number): Promise<string[]> => {
  calls = [];
  act();
  await expect.poll(() => calls.length).toBeGreaterThanOrEqual(count);
  await sleep(150); // If there is an unexpected further call, it arrives within this time.
  return calls.map(([name]) => name);
};

const write = (path: string, content: unknown) => {
  mkdirSync(join(workspace, path, '..'), { recursive: true });
  writeFileSync(join(workspace, path), typeof content === 'string' ? content : JSON.stringify(content));
};

test('a hundred sessions written, replaced and edited by hand are each reported once', async () => {
  const session = (number: number, name: string): StoredSession => ({
    id: `session-${number}`,
    workspaceRootPath: workspace,
    createdAt: 1,
    name,
    messages: [{ id: 'm', type: 'user', content: 'Hello' }],
  });
  const numbers = Array.from({ length: 100 }, (_, number) => number);
  const noticed = () => calls.map(([, id]) => String(id)).toSorted();
  const all = numbers.map((number) => `session-${number}`).toSorted();

  for (const name of ['first', 'second', 'third']) {
    calls = [];
    await Promise.all(numbers.map((number) => saveSession(session(number, name))));
    await expect.poll(() => new Set(noticed()).size).toBe(100);
    await sleep(150); // If there is an unexpected further call, it arrives within this time.
    // On a busy machine, the file of a new session is written so late after its folder that both are reported.
    if (name !== 'first') expect(noticed()).toEqual(all);
  }
  const editByHand = () => {
    for (const id of all) {
      const file = getSessionFilePath(workspace, id);
      writeFileSync(file, readFileSync(file, 'utf8').replace('third', 'mine'));
      appendFileSync(file, '\n');
    }
  };
  await namesAfter(editByHand, 100);
  expect(noticed()).toEqual(all);
});

test('a source and a skill are reported when they are created, changed and deleted', async () => {
  const config = {
    id: 'a',
    name: 'Notes',
    slug: 'notes',
    enabled: true,
    provider: 'notes',
    type: 'local',
    local: { path: '/' },
  };
  expect(await namesAfter(() => mkdirSync(join(workspace, 'sources/notes')), 1)).toEqual(['onSourcesListChange']);
  expect(await namesAfter(() => write('sources/notes/config.json', config), 1)).toEqual(['onSourceChange']);
  expect(await namesAfter(() => write('sources/notes/config.json', '{'), 2)).toEqual([
    'onValidationError',
    'onSourceChange',
  ]);
  const guide = await namesAfter(() => write('sources/notes/guide.md', '# Notes'), 1);
  // Only the guide is reported, because the source's configuration is still damaged.
  expect(guide).toEqual(['onSourceGuideChange']);

  const skill = '---\nname: Tidy\ndescription: Tidies up\n---\nTidy up.';
  expect((await namesAfter(() => write('skills/tidy/SKILL.md', skill), 3)).toSorted()).toEqual([
    'onSkillChange',
    'onSkillChange',
    'onSkillsListChange',
  ]);
  const removeAll = () => {
    rmSync(join(workspace, 'sources'), { recursive: true });
    renameSync(join(workspace, 'skills'), join(workspace, 'old-skills'));
  };
  await namesAfter(removeAll, 4);
  expect(calls).toEqual(
    expect.arrayContaining([
      ['onSourceChange', 'notes'],
      ['onSourcesListChange', []],
      ['onSkillChange', 'tidy'],
      ['onSkillsListChange', []],
    ]),
  );
});

test('changed files of the application and of the workspace are reported', async () => {
  expect(await namesAfter(() => setSpellCheck(true), 1)).toEqual(['onConfigChange']);
  const connection = { slug: 'a', name: 'A', providerType: 'anthropic', authType: 'api_key', createdAt: 1 } as const;
  const added = await namesAfter(() => void addLlmConnection(connection), 2);
  expect(added).toEqual(['onConfigChange', 'onLlmConnectionsChange']);

  const editTheme = (content: string) => () => writeFileSync(join(CONFIG_DIR, 'themes/mine.json'), content);
  const themeReport = ['onPresetThemeChange', 'onPresetThemesListChange'];
  expect(await namesAfter(editTheme('{"name":"Mine","accent":"red"}'), 2)).toEqual(themeReport);
  expect(await namesAfter(() => rmSync(join(CONFIG_DIR, 'themes/mine.json')), 2)).toEqual(themeReport);

  const agents = join(CONFIG_DIR, 'workspaces/work/agents');
  const addAgent = () => {
    mkdirSync(join(agents, 'ann'), { recursive: true });
    writeFileSync(join(agents, 'ann/agent.json'), '{}');
  };
  const edit = () => writeFileSync(join(agents, 'ann/agent.json'), '{"name":"Ann"}');
  for (const change of [addAgent, edit, () => renameSync(agents, `${agents}-away`)]) {
    await namesAfter(change, 1);
    expect(calls).toEqual([['onAgentsChange', 'work']]);
  }
  await namesAfter(() => void mkdirSync(agents), 1);
  const queueMessage = () => {
    writeFileSync(join(agents, 'message-queue.jsonl'), '');
    setSpellCheck(false);
  };
  expect(await namesAfter(queueMessage, 1)).toEqual(['onConfigChange']);

  const allowed = () => permissionsConfigCache.getMergedConfig({ workspaceRootPath: workspace }).allowedWritePaths;
  expect(allowed()).toEqual([]);
  const rules = { allowedWritePaths: ['~/notes/**'] };
  expect(await namesAfter(() => write('permissions.json', rules), 1)).toEqual(['onWorkspacePermissionsChange']);
  expect(allowed()).toEqual(['~/notes/**']);

  const editAll = () => {
    write('labels/config.json', { version: 1, labels: [] });
    write('statuses/icons/urgent.svg', '<svg/>');
    write('hooks.json', {});
    write('views.json', {});
    write('sessions/a/plans/plan.md', '# Plan');
  };
  expect((await namesAfter(editAll, 5)).toSorted()).toEqual([
    'onHooksConfigChange',
    'onLabelConfigChange',
    'onSessionMetadataChange', // for the new folder, not for the plan in it
    'onStatusIconChange',
    'onViewsChange',
  ]);
});

test('the rules of a source no longer apply after its folder was removed', async () => {
  const context = { workspaceRootPath: workspace, activeSourceSlugs: ['crm'] };
  const allowed = () => permissionsConfigCache.getMergedConfig(context).allowedWritePaths;
  write('sources/crm/permissions.json', { allowedWritePaths: ['~/notes/**'] });
  await expect.poll(() => calls).toContainEqual(['onSourcePermissionsChange', 'crm']);
  expect(allowed()).toEqual(['~/notes/**']);
  // Moves the folder, as deleting it to the trash does. The system then sends no event for the files inside.
  renameSync(join(workspace, 'sources/crm'), join(workspace, 'old-crm'));
  mkdirSync(join(workspace, 'sources/crm'));
  await expect.poll(allowed).toEqual([]);
});

test('a downloaded icon is reported, and a callback that throws does not stop the watcher', async () => {
  const icons = createServer((_, response) => response.setHeader('content-type', 'image/svg+xml').end('<svg/>'));
  await once(icons.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void icons.close());
  const logged = recordLog('error');
  const onSkillChange = vi.fn<(slug: string, skill: LoadedSkill | null) => void>((_, skill) => {
    if (skill?.iconPath) throw new Error('No window');
  });
  const failing = createConfigWatcher(workspace, { onSkillChange });
  onTestFinished(() => failing.stop());

  const address = icons.address();
  const port = typeof address === 'object' && address?.port;
  write(
    'skills/tidy/SKILL.md',
    `---\nname: Tidy\ndescription: Tidies\nicon: http://127.0.0.1:${port}/a\n---\nTidy up.`,
  );
  const iconPath = join(workspace, 'skills/tidy/icon.svg');
  await expect.poll(() => onSkillChange).toHaveBeenCalledWith('tidy', expect.objectContaining({ iconPath }));
  await sleep(150);
  expect(logged.length).toBe(onSkillChange.mock.results.filter(({ type }) => type === 'throw').length);
});

test('a stopped watcher reports nothing, while another watcher of the same folder continues', async () => {
  const onSourcesListChange = vi.fn<() => void>();
  const other = createConfigWatcher(workspace, { onSourcesListChange });
  watcher.stop();
  mkdirSync(join(workspace, 'sources/new'));
  await expect.poll(() => onSourcesListChange).toHaveBeenCalled();
  expect(calls).toEqual([]);
  other.stop();
});

test('no folder is created for a workspace on a missing drive, and a workspace without its usual folders is still watched', async () => {
  const missing = join(homedir(), 'drive/workspace');
  createConfigWatcher(missing, {}).stop();
  expect(() => readFileSync(join(homedir(), 'drive'))).toThrow('ENOENT');

  watcher.stop();
  rmSync(join(workspace, 'sources'), { recursive: true });
  write('sources', 'in the way');
  watcher.start();
  expect(await namesAfter(() => write('hooks.json', {}), 1)).toEqual(['onHooksConfigChange']);
});
