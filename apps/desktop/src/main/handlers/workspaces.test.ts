import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { explainFailure } from '@zorva-agent/core/utils';
import { getAgentsDir } from '@zorva-agent/shared/agents';
import { getConfigPath, getPreferencesPath } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { getDefaultPermissionsPath } from '@zorva-agent/shared/permissions';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { startHandlers } from './test-handlers.ts';

const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'));

test("a folder becomes a workspace, unless its config.json is a project's", async () => {
  const { bridge } = await startHandlers();
  const own = writeFile(join(homedir(), 'project/config.json'), { id: 'shop', name: 'Shop' });
  await expect(bridge.createWorkspace(dirname(own), '仕事')).rejects.toThrow('別のプログラムのファイル');
  await expect(bridge.createWorkspace('', '仕事')).rejects.toThrow('absolute');
  await expect(bridge.createWorkspace('/', '仕事')).rejects.toThrow('ドライブ全体');
  const { id, rootPath } = await bridge.createWorkspace('~/work', '仕事');
  expect(await bridge.createWorkspace(rootPath, '副業')).toMatchObject({ id, name: '副業' });
  expect(await bridge.createWorkspace(rootPath, '仕事')).toMatchObject({ id, name: '仕事' });
  expect(await bridge.createWorkspace(rootPath)).toMatchObject({ id, name: '仕事' });
  expect(await bridge.getWorkspaces()).toMatchObject([{}, { name: '仕事' }]);

  const later = await startHandlers(); // starts with a new configuration, which does not contain the workspace
  expect(await later.bridge.createWorkspace(rootPath, '仕事')).toMatchObject({ rootPath });
  expect(await bridge.checkWorkspaceSlug('my-workspace')).toMatchObject({ exists: true });
  expect(await bridge.checkWorkspaceSlug('..')).toMatchObject({ exists: false });
});

test('every single file of a workspace shows that a folder may bring settings along', async () => {
  const { bridge, workspace } = await startHandlers();
  const complete = workspace.rootPath;
  for (const name of ['hooks.json', 'permissions.json', 'views.json']) writeFile(join(complete, name), {});
  const names = readdirSync(complete);
  const received = names.map((name) => {
    const folder = mkdtempSync(join(homedir(), 'received-'));
    cpSync(join(complete, name), join(folder, name), { recursive: true });
    return folder;
  });
  expect(names).toContain('config.json');
  expect(await Promise.all(received.map(bridge.hasWorkspaceFiles))).toEqual(names.map(() => true));

  const project = dirname(writeFile(join(homedir(), 'images/labels/cats.txt')));
  expect(await bridge.hasWorkspaceFiles(dirname(project))).toBe(false);
});

test('every file in which something cannot be read is named', async () => {
  const { bridge, workspace } = await startHandlers();
  expect(await bridge.getIncompleteFiles(workspace.id)).toEqual([]);

  const agentFolder = join(getAgentsDir(workspace.id), 'ann');
  const label = { id: 'bug', name: 'Bug' };
  const files: [string, string | object][] = [
    [join(workspace.rootPath, 'config.json'), '{ "name": '],
    [join(workspace.rootPath, 'statuses/config.json'), '{ "statuses": ['],
    [join(workspace.rootPath, 'labels/config.json'), { version: 1, labels: [{ ...label, children: [null] }] }],
    [join(workspace.rootPath, 'views.json'), { views: [{ id: 'mine' }] }],
    [join(workspace.rootPath, 'hooks.json'), { hooks: { LabelAdd: [{ hooks: [{ type: 'comand' }] }] } }],
    [join(workspace.rootPath, 'permissions.json'), { blockedTools: 'Bash' }],
    [join(workspace.rootPath, 'skills/plan/SKILL.md'), 'No front matter'],
    [join(agentFolder, 'agent.json'), { name: 'Ann', schedules: ['daily'] }],
    [join(agentFolder, 'goals.json'), { objectives: [null] }],
    [getConfigPath(), { ...readJson(getConfigPath()), llmConnections: [{ name: 'Mine' }] }],
    [getDefaultPermissionsPath(), '{ "allowedBashPatterns": ['],
  ];
  for (const [file, content] of files) writeFile(file, content);
  const found = await bridge.getIncompleteFiles(workspace.id);
  expect(found.map(({ path }) => path)).toEqual(files.map(([file]) => file));
  expect(found[1]?.name).toBe('statuses/config.json');
});

test.skipIf(!existsSync('/proc'))(
  'a place where no folder can be made is refused at once, with an explanation',
  async () => {
    const { bridge } = await startHandlers();
    const file = writeFile(join(homedir(), 'notes'));
    const refusalOf = (folder: string) => bridge.createWorkspace(folder, 'Work').catch(explainFailure);
    expect(await refusalOf('/proc/nowhere/work')).toContain('この場所にはフォルダを作れません');
    expect(await refusalOf(join(file, 'work'))).toContain('同じ名前のファイルがあります');
    expect(await bridge.getWorkspaces()).toHaveLength(1);
  },
);

test("a workspace's setting changes nothing else in its file, and a wrong one changes nothing", async () => {
  const { bridge, workspace, events } = await startHandlers();
  const file = join(workspace.rootPath, 'config.json');
  writeFile(file, { ...readJson(file), mine: 1, defaults: { model: 'a', colorTheme: 'nord', mine: 2 } });
  await bridge.updateWorkspaceSetting('my WORKSPACE', 'localMcpEnabled', false);
  await bridge.updateWorkspaceSetting(workspace.id, 'name', ' 仕事 ');
  await bridge.updateWorkspaceSetting(workspace.id, 'model', undefined);
  expect(await bridge.getWorkspaceSettings(workspace.id)).toEqual({
    name: '仕事',
    localMcpEnabled: false,
    enabledSourceSlugs: [],
    permissionMode: (await bridge.createSession(workspace.id)).permissionMode,
  });
  expect(readJson(file)).toMatchObject({ mine: 1, defaults: { colorTheme: 'nord', mine: 2 } });
  expect(events).toEqual(Array(3).fill([IPC_CHANNELS.SETTINGS_CHANGED]));

  const before = readFileSync(file, 'utf8');
  const update = (key: string, value: unknown) =>
    bridge.updateWorkspaceSetting(workspace.id, key as never, value as never);
  await expect(update('colorTheme', 'x')).rejects.toThrow(
    'Valid keys: name, model, enabledSourceSlugs, permissionMode',
  );
  await expect(update('permissionMode', 'root')).rejects.toThrow('permissionMode');
  await expect(update('defaultLlmConnection', 'gone')).rejects.toThrow('LLM connection "gone" not found');
  expect(readFileSync(file, 'utf8')).toBe(before);
});

test("a new session has its workspace's thinking level, or else the application's; a setting that cannot be stored fails", async () => {
  const { bridge, workspace } = await startHandlers();
  const levelOfNew = async () => (await bridge.createSession(workspace.id)).thinkingLevel;
  expect(await levelOfNew()).toBe('think');
  await bridge.setDefaultThinkingLevel('max');
  expect(await levelOfNew()).toBe('max');
  await bridge.updateWorkspaceSetting(workspace.id, 'thinkingLevel', 'off');
  expect(await levelOfNew()).toBe('off');

  writeFile(getConfigPath(), '{ half');
  await expect(bridge.setSpellCheck(true)).rejects.toThrow('を読み取れません');
});

test("a theme that a workspace's file cannot name is refused with an error", async () => {
  const { bridge, workspace } = await startHandlers();
  await bridge.setWorkspaceColorTheme(workspace.id, 'nord');
  await expect(bridge.setWorkspaceColorTheme(workspace.id, '夜空')).rejects.toThrow('夜空.json');
  expect(await bridge.getWorkspaceColorTheme(workspace.id)).toBe('nord');
});

test('preferences are replaced by a record only, and a damaged file is kept', async () => {
  const { bridge } = await startHandlers();
  const file = writeFile(getPreferencesPath(), '\uFEFF{ "notes": "Years of them", }');
  expect((await bridge.readPreferences()).content).toMatch(/^\{/);
  for (const content of ['{', 'null']) expect(await bridge.writePreferences(content)).toMatchObject({ success: false });
  expect(await bridge.writePreferences('{"name":"Aki"}')).toEqual({ success: true });
  expect(readJson(file)).toEqual({ name: 'Aki' });
  expect(readdirSync(dirname(file)).filter((name) => name.startsWith('preferences.json.broken'))).toHaveLength(1);
});

test('a change of the profile changes only its own fields, and removes an empty location', async () => {
  const { bridge } = await startHandlers();
  const others = { notes: 'From the agent', diffViewer: { diffStyle: 'split' }, updatedAt: expect.any(Number) };
  const file = writeFile(getPreferencesPath(), { ...others, name: 'Aki', location: { city: '堺', region: '大阪' } });
  await bridge.updateProfile({ name: '', country: '日本' });
  expect(readJson(file)).toEqual({ ...others, location: { city: '堺', region: '大阪', country: '日本' } });

  writeFile(file, { ...others, location: { city: '堺' } });
  await bridge.updateProfile({ city: '' });
  expect(readJson(file)).toEqual(others);
});

test('a new icon replaces the old ones of its folder, once it is written', async () => {
  const { bridge, workspace } = await startHandlers();
  const inWorkspace = (path: string) => join(workspace.rootPath, path);
  const icons = () =>
    readdirSync(workspace.rootPath)
      .filter((name) => name.startsWith('icon.'))
      .sort();
  const photo = await sharp({ create: { width: 512, height: 257, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer();
  const write = (path: string, bytes: Buffer) =>
    bridge.writeWorkspaceImage(workspace.id, path, bytes.toString('base64'), 'image/jpeg');
  for (const path of ['icon.svg', 'icon.tsx', 'skills/one/icon.png']) writeFile(inWorkspace(path), '<svg/>');

  await expect(write('./icon.jpg', photo.subarray(0, 400))).rejects.toThrow('画像を読み取れません');
  await expect(write('../icon.jpg', photo)).rejects.toThrow('directory traversal');
  await expect(write('icon.ico', photo)).rejects.toThrow('Invalid file type: .ico');
  mkdirSync(inWorkspace('icon.jpg'));
  await expect(write('icon.jpg', photo)).rejects.toThrow();
  rmSync(inWorkspace('icon.jpg'), { recursive: true });
  expect(await bridge.readWorkspaceImage(workspace.id, 'icon.svg')).toBe('<svg/>');

  await write('./icon.jpg', photo);
  expect(icons()).toEqual(['icon.jpg', 'icon.tsx']);
  expect(await sharp(inWorkspace('icon.jpg')).metadata()).toMatchObject({ format: 'png', width: 256, height: 129 });
  expect(await bridge.readWorkspaceImage(workspace.id, 'skills/one/icon.png')).toMatch(/^data:image\/png;base64,/);
});

test("a source's secrets reach no page, by request or by event", async () => {
  const { bridge, workspace, events } = await startHandlers();
  await bridge.getWindowWorkspace();
  const address = 'https://ann:SECRET@example.com/v1?key=SECRET&page=2';
  const blocks = {
    program: { type: 'mcp', mcp: { transport: 'stdio', command: 'run', args: ['SECRET'], env: { KEY: 'SECRET' } } },
    server: { type: 'mcp', mcp: { url: address, authType: 'none', headers: { key: 'SECRET' } }, token: 'SECRET' },
    service: {
      type: 'api',
      api: { baseUrl: address, authType: 'none', defaultHeaders: { key: 'SECRET' }, googleOAuthClientSecret: 'SECRET' },
      connectionError: `No answer from ${address} to sk-SECRET`,
    },
  };
  for (const [slug, block] of Object.entries(blocks)) {
    const config = { id: slug, slug, name: slug, enabled: true, provider: 'custom', ...block };
    writeFile(join(workspace.rootPath, 'sources', slug, 'config.json'), config);
  }
  const sources = await bridge.getSources(workspace.id);
  expect(sources.map(({ config }) => config)).toMatchObject([
    { mcp: { command: 'run' } },
    { mcp: { url: 'https://example.com/v1?key=&page=' } },
    { connectionError: expect.stringContaining('No answer from https://example.com/v1') },
  ]);
  await expect.poll(() => JSON.stringify(events)).toContain('No answer from');
  expect(JSON.stringify([sources, events])).not.toContain('SECRET');

  await bridge.updateWorkspaceSetting(workspace.id, 'localMcpEnabled', false);
  expect(await bridge.getMcpTools(workspace.id, 'program')).toMatchObject({
    error: expect.stringContaining('disabled'),
  });
});

test("a new source does not get an earlier one's credential, and a deleted source is no longer a default", async () => {
  const { bridge, workspace } = await startHandlers();
  const create = async () => {
    const { slug } = await bridge.createSource(workspace.id, {
      mcp: { url: 'http://localhost:4/mcp', authType: 'bearer' },
      icon: 'x',
    });
    expect([slug, await getCredentialManager().list()]).toEqual(['new-source', []]);
    await bridge.saveSourceCredentials(workspace.id, slug, 'token');
    expect(await getCredentialManager().list()).toHaveLength(1);
  };
  await create();
  rmSync(join(workspace.rootPath, 'sources/new-source'), { recursive: true });
  await create();
  await bridge.updateWorkspaceSetting(workspace.id, 'enabledSourceSlugs', ['new-source', 'other']);
  await bridge.deleteSource(workspace.id, '..');
  await bridge.deleteSource(workspace.id, 'new-source');
  expect([await bridge.getSources(workspace.id), await getCredentialManager().list()]).toEqual([[], []]);
  expect(await bridge.getWorkspaceSettings(workspace.id)).toMatchObject({ enabledSourceSlugs: ['other'] });
});

test('a workspace is removed from the list only while its folder is missing', async () => {
  const { bridge, workspace, events } = await startHandlers();
  const folder = join(homedir(), 'on a drive');
  const { id } = await bridge.createWorkspace(folder);
  const source = await bridge.createSource(id, { name: 'Source', provider: 'example' });
  await bridge.saveSourceCredentials(id, source.slug, 'token');
  const list = async () => (await bridge.getWorkspaces()).map(({ rootPath }) => rootPath);
  await expect(bridge.removeMissingWorkspace(id)).rejects.toThrow('また見つかりました');
  expect(await list()).toEqual([workspace.rootPath, folder]);

  renameSync(folder, `${folder} 2`);
  events.length = 0;
  await bridge.removeMissingWorkspace(id);
  expect([await list(), await getCredentialManager().list()]).toEqual([[workspace.rootPath], []]);
  expect(events).toContainEqual([IPC_CHANNELS.SETTINGS_CHANGED]);

  // There is always a workspace, so the last one is replaced by a new one.
  rmSync(workspace.rootPath, { recursive: true });
  await bridge.removeMissingWorkspace(workspace.id);
  expect(await bridge.getWorkspaces()).toMatchObject([{ name: 'My Workspace', isMissing: undefined }]);
});

test('a moved workspace keeps its sign-ins when its old entry is removed from the list', async () => {
  const { bridge } = await startHandlers();
  const folder = join(homedir(), '書類 2026');
  const { id } = await bridge.createWorkspace(folder);
  const source = await bridge.createSource(id, { name: 'Source', provider: 'example' });
  await bridge.saveSourceCredentials(id, source.slug, 'token');
  const moved = join(homedir(), '書類 2027');
  renameSync(folder, moved);
  await bridge.createWorkspace(moved);
  await bridge.removeMissingWorkspace(id);
  expect(await getCredentialManager().list()).toMatchObject([{ workspaceId: moved, sourceId: source.slug }]);
});

test("only the workspace's own skills are listed by file and deleted", async () => {
  const { bridge, workspace } = await startHandlers();
  const skill = '---\nname: Skill\ndescription: Does it\n---\nDo it';
  const global = writeFile(join(homedir(), '.agents/skills/global/SKILL.md'), skill);
  mkdirSync(join(dirname(writeFile(join(workspace.rootPath, 'skills/own/SKILL.md'), skill)), 'assets'));
  expect(await bridge.getSkillFiles(workspace.id, 'own')).toEqual([
    { name: 'assets', type: 'directory', children: [] },
    { name: 'SKILL.md', type: 'file', size: skill.length },
  ]);
  expect(await bridge.getSkillFiles(workspace.id, '..')).toEqual([]);
  for (const slug of ['global', '..'])
    await expect(bridge.deleteSkill(workspace.id, slug)).rejects.toThrow('見つかりません');
  await bridge.deleteSkill(workspace.id, 'own');
  expect(await bridge.getSkills(workspace.id)).toMatchObject([{ slug: 'global' }]);
  expect(existsSync(global)).toBe(true);
});
