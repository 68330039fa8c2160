import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { syncConfigDefaults } from '../defaults/index.ts';
import { loadLabelConfig } from '../labels/storage.ts';
import { loadStatusConfig } from '../statuses/index.ts';
import { recordLog } from '../utils/test-log.ts';
import { listViews } from '../views/storage.ts';
import {
  createWorkspaceAtPath,
  extractWorkspaceSlug,
  generateSlug,
  generateUniqueWorkspacePath,
  isLocalMcpEnabled,
  loadWorkspace,
  loadWorkspaceConfig,
  renameWorkspaceFolder,
  saveWorkspaceConfig,
  setWorkspaceColorTheme,
} from './index.ts';

beforeAll(() => {
  syncConfigDefaults();
});

afterEach(() => vi.unstubAllEnvs());

const root = join(homedir(), 'projects', 'My Work');
const read = (file: string): unknown => JSON.parse(readFileSync(join(root, file), 'utf8'));

function newWorkspace() {
  rmSync(root, { recursive: true, force: true });
  return createWorkspaceAtPath(root, 'My Work');
}

test.each([
  ['My Workspace', 'my-workspace'],
  ['  --Hello, World!--  ', 'hello-world'],
  ['仕事', 'workspace'],
  ['a'.repeat(60), 'a'.repeat(50)],
])('the slug of "%s"', (name, slug) => expect(generateSlug(name)).toBe(slug));

test('a new workspace gets a new folder', () => {
  const parent = join(homedir(), 'parent');
  for (const name of ['my-workspace', 'my-workspace-2']) mkdirSync(join(parent, name), { recursive: true });
  expect(generateUniqueWorkspacePath('My Workspace', parent)).toBe(join(parent, 'my-workspace-3'));
});

test('nothing is written to an empty folder, because the drive of a workspace may be mounted there later', () => {
  const mountPoint = mkdtempSync(join(homedir(), 'drive-'));
  for (const read of [loadLabelConfig, loadStatusConfig, listViews]) read(mountPoint);
  expect(readdirSync(mountPoint)).toEqual([]);
});

test('a new workspace is complete', () => {
  const config = newWorkspace();
  expect(config).toMatchObject({
    id: expect.stringMatching(/^ws_[0-9a-f]{8}$/),
    slug: 'my-work',
    defaults: { permissionMode: 'safe', cyclablePermissionModes: ['safe', 'allow-all'], enabledSourceSlugs: [] },
    localMcpServers: { enabled: true },
  });
  expect(loadWorkspaceConfig(root)).toMatchObject({ ...config, updatedAt: expect.any(Number) });
  expect(readdirSync(root).sort()).toEqual([
    '.claude-plugin',
    'config.json',
    'labels',
    'sessions',
    'skills',
    'sources',
    'statuses',
  ]);
  expect(loadWorkspace(root)).toMatchObject({ sourceSlugs: [], sessionCount: 0 });
});

test('a workspace that lost its configuration keeps everything else', () => {
  const { id } = newWorkspace();
  mkdirSync(join(root, 'sessions', 'one'));
  writeFileSync(join(root, 'labels/config.json'), '{"version":1,"labels":[]}');
  rmSync(join(root, 'config.json'));

  expect(createWorkspaceAtPath(root, 'My Work').id).not.toBe(id);
  expect(loadWorkspace(root)?.sessionCount).toBe(1);
  expect(read('labels/config.json')).toEqual({ version: 1, labels: [] });
});

test('a folder that cannot be listed counts as empty', () => {
  newWorkspace();
  rmSync(join(root, 'sources'), { recursive: true });
  writeFileSync(join(root, 'sources'), '');
  expect(loadWorkspace(root)).toMatchObject({ sourceSlugs: [], sessionCount: 0 });
});

test('saving keeps unknown fields, and stores the working folder relative to the home folder', () => {
  const config = newWorkspace();
  const workingDirectory = join(homedir(), 'code');
  writeFileSync(join(root, 'config.json'), JSON.stringify({ ...config, later: 1, defaults: { later: 2 } }));
  const loaded = loadWorkspaceConfig(root);
  if (!loaded) throw new Error('No configuration');
  saveWorkspaceConfig(root, { ...loaded, defaults: { ...loaded.defaults, workingDirectory } });

  expect(read('config.json')).toMatchObject({ later: 1, defaults: { later: 2, workingDirectory: '~/code' } });
  expect(loadWorkspaceConfig(root)?.defaults.workingDirectory).toBe(workingDirectory);
});

test('an invalid value counts as missing', () => {
  newWorkspace();
  const defaults = { permissionMode: 'everything', model: 'some-model' };
  writeFileSync(join(root, 'config.json'), JSON.stringify({ name: 'Edited', defaults, localMcpServers: 'yes' }));
  expect(loadWorkspaceConfig(root)).toMatchObject({ name: 'Edited', defaults: { model: 'some-model' } });
  expect(loadWorkspaceConfig(root)?.defaults.permissionMode).toBeUndefined();
  expect(isLocalMcpEnabled(root)).toBe(true);
});

test('a damaged configuration is not changed', () => {
  newWorkspace();
  writeFileSync(join(root, 'config.json'), '{"name": "My');
  setWorkspaceColorTheme(root, 'nord');
  expect(renameWorkspaceFolder(root, 'New')).toBe(false);
  expect(readFileSync(join(root, 'config.json'), 'utf8')).toBe('{"name": "My');
});

test('a theme id that is not a simple file name is rejected', () => {
  newWorkspace();
  const warn = recordLog('warn');
  setWorkspaceColorTheme(root, 'default');
  setWorkspaceColorTheme(root, '../nord');
  expect(read('config.json')).toMatchObject({ defaults: { colorTheme: 'default' } });
  expect(warn).toEqual([['Invalid theme ID rejected: ../nord']]);
  setWorkspaceColorTheme(root);
  expect(read('config.json')).not.toHaveProperty('defaults.colorTheme');
});

test.each([
  ['TRUE', false, true],
  ['yes', true, false],
  ['', true, false],
  [undefined, false, false],
])('ZORVA_LOCAL_MCP_ENABLED=%s over a workspace that says %s', (override, enabled, expected) => {
  saveWorkspaceConfig(root, { ...newWorkspace(), localMcpServers: { enabled } });
  vi.stubEnv('ZORVA_LOCAL_MCP_ENABLED', override);
  expect(isLocalMcpEnabled(root)).toBe(expected);
});

test('renaming the workspace keeps the plugin name, and a damaged manifest is replaced', () => {
  newWorkspace();
  renameWorkspaceFolder(root, ' Other ');
  expect(loadWorkspace(root)?.config.name).toBe('Other');
  expect(extractWorkspaceSlug(root, 'id')).toBe('zorva-workspace-my-work');
  for (const manifest of ['\uFEFF{"name":"marked"}', '{"version":"1.0.0"}']) {
    writeFileSync(join(root, '.claude-plugin/plugin.json'), manifest);
    expect(extractWorkspaceSlug(root, 'id')).toBe('My Work');
    loadWorkspace(root);
    expect(extractWorkspaceSlug(root, 'id')).toBe('zorva-workspace-other');
  }
});
