/*
 * Tests sources from the outside, through the functions of the package's index and real files in a
 * temporary workspace. Most tests put a configuration on disk by hand, call one function, and then
 * compare either its result or the raw file. Reading the raw file matters, because loading repairs
 * values and would hide what was really stored. The tests share the `workspace` variable, which
 * gets a new folder before each test, and `linear`, a valid configuration that they vary by
 * spreading it. Only `fetch` is replaced, and just in the tests that create sources.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { FolderSourceConfig } from '@zorva-agent/core';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  createSource,
  deleteSource,
  findUnusableSource,
  generateSourceSlug,
  isSourceUsable,
  loadSource,
  loadSourceConfig,
  loadWorkspaceSources,
  markSourceAuthenticated,
  parseGuideMarkdown,
  saveSourceConfig,
  validateAllSources,
  validateSource,
  validateSourceConfig,
} from './index.ts';

let workspace: string;

beforeEach(() => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
});

// Gives the next test the real `fetch` again.
afterEach(() => vi.restoreAllMocks());

const fileOf = (slug: string) => join(workspace, 'sources', slug, 'config.json');

/**
 * Bypasses `saveSourceConfig`, so that a test can store invalid configurations and a slug that
 * differs from the folder. `JSON.stringify` leaves out fields that are undefined, which is how a
 * row removes a field.
 */
function write(slug: string, config: unknown): void {
  mkdirSync(dirname(fileOf(slug)), { recursive: true });
  writeFileSync(fileOf(slug), JSON.stringify(config));
}

/**
 * Parses the file without any repair, so it shows exactly what was stored.
 */
const read = (slug: string): unknown => JSON.parse(readFileSync(fileOf(slug), 'utf8'));

/**
 * Valid, but not usable yet: it needs an OAuth sign-in and has no `isAuthenticated`.
 */
const linear: FolderSourceConfig = {
  id: 'linear_1',
  name: 'Linear',
  slug: 'linear',
  enabled: true,
  provider: 'linear',
  type: 'mcp',
  mcp: { url: 'https://mcp.linear.app', authType: 'oauth' },
};

describe('loading a hand-written configuration', () => {
  // The tests below store everything in the folder "mine", and loading takes the slug from the
  // folder.
  const mine = { ...linear, slug: 'mine' };
  const api = { baseUrl: 'https://api.example.com', authType: 'bearer' };

  // Each row has a title, the written file and the configuration that loading makes of it. In the
  // first row, the type follows from the only block, and the source stays disabled because the
  // file does not enable it.
  test.each([
    [
      'no more than where it is',
      { type: 'mcp', mcp: { url: 'http://localhost:3000' } },
      {
        id: 'mine',
        name: 'mine',
        slug: 'mine',
        enabled: false,
        provider: 'custom',
        type: 'mcp',
        mcp: { url: 'http://localhost:3000', authType: 'none' },
      },
    ],
    ['faults in what it works without', { ...mine, name: '', cards: 'none', api: {} }, { ...mine, name: 'mine' }],
    [
      'faults in what only signing in needs',
      { ...mine, type: 'api', api: { ...api, slackService: 'all', testEndpoint: '/me' } },
      { ...mine, type: 'api', api },
    ],
    [
      'null for what it does not have',
      { ...mine, mcp: null, local: null, icon: null, type: 'api', api: { ...api, authType: null, headerName: null } },
      { ...mine, mcp: undefined, type: 'api', api: { ...api, authType: 'none' } },
    ],
    [
      'null for what a program does not need',
      { ...mine, mcp: { transport: 'stdio', command: 'x', args: null, env: null, url: null } },
      { ...mine, mcp: { transport: 'stdio', command: 'x' } },
    ],
    [
      'values that can only mean one thing',
      {
        ...mine,
        type: undefined,
        enabled: 'true',
        mcp: { transport: 'STDIO', command: 'x', args: ['-p', 3000], env: { PORT: 3000, DEBUG: true, TOKEN: null } },
      },
      {
        ...mine,
        mcp: {
          transport: 'stdio',
          command: 'x',
          args: ['-p', '3000'],
          env: { PORT: '3000', DEBUG: 'true' },
          authType: 'none',
        },
      },
    ],
    [
      'a word in capital letters',
      { ...mine, type: 'API', api: { ...api, authType: 'Bearer' } },
      { ...mine, type: 'api', api },
    ],
    ["another source's slug", linear, mine],
    ['fields of others', { ...mine, note: { by: 'me' }, reason: 'x' }, { ...mine, note: { by: 'me' }, reason: 'x' }],
  ])('%s', (_, written, expected) => {
    write('mine', written);
    // `toEqual` treats an undefined field as missing, so `mcp: undefined` in a row means that
    // loading has dropped the block.
    expect(loadSource(workspace, 'mine')?.config).toEqual(expected);
  });

  // Valid by itself, so that the environment is the only fault in the row that uses it.
  const program = { transport: 'stdio', command: 'x' };

  // The last column is only a part of the reason. For `type: 'api'` without a block, the issue
  // belongs to the whole configuration and not to `api`, so the reason is the general fallback. A
  // file that holds just a string counts as an empty configuration, whose type falls back to
  // "mcp".
  test.each<[string, unknown, string]>([
    ['no block of its type', { ...mine, type: 'api' }, '「api」に接続先が'],
    ['no program to start', { ...mine, mcp: { transport: 'stdio', args: ['x'] } }, '「mcp」に接続先が'],
    ['an environment that cannot be given', { ...mine, mcp: { ...program, env: { A: {} } } }, '「mcp.env.A」の値'],
    ['an address without its beginning', { ...mine, mcp: { url: 'mcp.example.com' } }, '「mcp.url」には、http://'],
    ['an unknown word', { ...mine, type: 'api', api: { ...api, authType: 'magic' } }, '「api.authType」には、bearer、'],
    ['no record', 'linear', '「mcp」に接続先が'],
  ])('%s: no source, but the user learns what to correct', (_, written, reason) => {
    write('mine', written);
    expect(loadSource(workspace, 'mine')).toBeNull();
    expect(loadWorkspaceSources(workspace)).toEqual([]);
    expect(findUnusableSource(workspace, 'mine')?.reason).toMatch(reason);
  });
});

describe('saving', () => {
  test('changes only the given fields, in the folder that was loaded', () => {
    write('linear', linear);
    // The file claims the slug "linear" although its folder is "copy". If saving trusted that
    // slug, it would overwrite the other source.
    write('copy', { ...linear, note: 1, connectionError: 'Expired', mcp: { ...linear.mcp, note: 2 } });
    expect(markSourceAuthenticated(workspace, 'copy')).toBe(true);
    expect(read('linear')).toEqual(linear);
    // `connectionError` is gone, because it was set to undefined before writing. The unknown
    // `note` fields survive at both levels.
    expect(read('copy')).toEqual({
      ...linear,
      slug: 'copy',
      note: 1,
      mcp: { ...linear.mcp, note: 2 },
      isAuthenticated: true,
      connectionStatus: 'connected',
      updatedAt: expect.any(Number),
    });
    expect(markSourceAuthenticated(workspace, 'missing')).toBe(false);
  });

  test('works for a folder whose name is not a valid slug', () => {
    // The rule for new slugs would reject this name. Saving accepts it because the folder already
    // holds a configuration.
    write('仕事', { ...linear, slug: '仕事' });
    expect(markSourceAuthenticated(workspace, '仕事')).toBe(true);
    expect(loadSourceConfig(workspace, '仕事')).toMatchObject({ slug: '仕事', isAuthenticated: true });
    // A second file here would be a copy of the old one, meaning that saving had taken the old
    // file for invalid.
    expect(readdirSync(dirname(fileOf('仕事')))).toEqual(['config.json']);
    expect(validateSource(workspace, '仕事').errors).toEqual([]);
  });

  test('keeps a copy of a file with invalid fields, which loading has left out', () => {
    // The card lacks its type, icon and actions, so loading leaves out the whole list.
    const written = { ...linear, cards: [{ label: 'Long work, one slip' }] };
    write('linear', written);
    markSourceAuthenticated(workspace, 'linear');
    expect(validateSourceConfig(read('linear')).valid).toBe(true);
    const kept = readdirSync(dirname(fileOf('linear'))).find((name) => name.startsWith('config.json.broken-'));
    // If there is no copy, the path is the folder itself, and reading it fails the test.
    expect(JSON.parse(readFileSync(join(dirname(fileOf('linear')), kept ?? ''), 'utf8'))).toEqual(written);
  });

  test('writes nothing when the configuration is not valid', () => {
    const invalid = { ...linear, slug: '../linear' };
    expect(() => saveSourceConfig(workspace, invalid)).toThrow('Invalid source config: slug: Slug must be');
    // Not even the sources folder exists, because the check comes before anything is created.
    expect(readdirSync(workspace)).toEqual([]);
  });

  test('stores a path in the home folder so that it stays valid if that folder moves', () => {
    const path = join(homedir(), 'notes');
    // Takes out the `mcp` block, since the source becomes a local one.
    const { mcp: _, ...rest } = { ...linear, slug: 'notes' };
    saveSourceConfig(workspace, { ...rest, type: 'local', local: { path } });
    expect(read('notes')).toMatchObject({ local: { path: '~/notes' } });
    expect(loadSourceConfig(workspace, 'notes')).toMatchObject({ local: { path } });
    // The mask removes the bits for the file type and leaves the permissions.
    expect(statSync(fileOf('notes')).mode & 0o777).toBe(0o600);
  });
});

test('a name that leads out of the folder is not a source, and cannot delete anything', () => {
  write('linear', linear);
  // For "..", the path of the configuration would lead to this file. Without the check of the
  // name, the workspace itself would load as a source, and deleting it would remove everything.
  writeFileSync(join(workspace, 'config.json'), JSON.stringify(linear));
  // The first two and "linear/.." mean the sources folder, the other two the workspace.
  for (const slug of ['', '.', '..', 'linear/..', 'linear/../..']) {
    expect(loadSource(workspace, slug), slug).toBeNull();
    expect(validateSource(workspace, slug).errors[0]?.message).toBe(`Source folder '${slug}' does not exist`);
    deleteSource(workspace, slug);
  }
  expect(existsSync(fileOf('linear'))).toBe(true);
  deleteSource(workspace, 'linear');
  expect(readdirSync(join(workspace, 'sources'))).toEqual([]);
});

// Each row changes `linear`, which has an OAuth sign-in. The folder keeps its `mcp` block, but
// only the block of its type counts.
test.each([
  ['signed in', { isAuthenticated: true }, true],
  ['not signed in', {}, false],
  ['disabled', { isAuthenticated: true, enabled: false }, false],
  ['without sign-in', { mcp: { url: 'https://mcp.linear.app', authType: 'none' } }, true],
  ['a program', { mcp: { transport: 'stdio', command: 'x' } }, true],
  ['a program that names a sign-in', { mcp: { transport: 'stdio', command: 'x', authType: 'oauth' } }, true],
  ['a folder', { type: 'local', local: { path: '/' } }, true],
  ['an API with a key', { type: 'api', api: { baseUrl: 'https://api.example.com', authType: 'header' } }, false],
])('whether a source can be used: %s', (_, fields, expected) => {
  write('linear', { ...linear, ...fields });
  // The list must hold exactly one value, so a source that failed to load cannot pass for one that
  // is not usable.
  expect(loadWorkspaceSources(workspace).map(isSourceUsable)).toEqual([expected]);
});

test('a new slug is free', () => {
  write('linear', linear);
  write('linear-2', linear);
  // A plain file is not a source folder, so the slug "notion" still counts as free.
  writeFileSync(join(workspace, 'sources', 'notion'), '');
  // No folder is created between the calls, so each name is judged against the same workspace.
  // "Linear" gets the number 3 because 2 is taken, a name without Latin letters or digits becomes
  // "source", and 60 letters are cut to 50.
  const slugs = ['Linear', 'Notion', 'Google Calendar (Work)', '社内資料', 'Session', 'a'.repeat(60)];
  expect(slugs.map((name) => generateSourceSlug(workspace, name))).toEqual([
    'linear-3',
    'notion',
    'google-calendar-work',
    'source',
    'session-2',
    'a'.repeat(50),
  ]);
});

describe('a new source', () => {
  const input = { name: 'Linear', provider: 'custom', type: 'mcp', mcp: linear.mcp } as const;

  /** Replaces `fetch`, so that every address returns an image. Calls `meanwhile` before the image arrives. */
  function answerImages(meanwhile: () => void): void {
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (_, request) => {
      // A HEAD request only asks about the image, so the change by others happens during the
      // download itself.
      if (request?.method !== 'HEAD') meanwhile();
      // Builds a new response for each call, because a body can be read only once.
      return new Response('<svg/>', { headers: { 'content-type': 'image/svg+xml' } });
    });
  }

  test('gets its logo, and keeps changes that others make during the download', async () => {
    answerImages(() => {
      // Works only because the new source is already on disk when the download starts.
      write('linear', { ...loadSourceConfig(workspace, 'linear'), tagline: 'Issues' });
      writeFileSync(join(workspace, 'sources', 'linear', 'guide.md'), 'Ask first.');
    });
    const config = await createSource(workspace, { ...input, icon: './icon.svg' });
    expect(config).toMatchObject({ slug: 'linear', tagline: 'Issues', icon: expect.stringMatching('^https://') });
    // The returned configuration has to match the file, including the tagline that was added
    // meanwhile.
    expect(read('linear')).toEqual(config);
    expect(loadSource(workspace, 'linear')).toMatchObject({
      guide: { raw: 'Ask first.' },
      iconPath: join(workspace, 'sources', 'linear', 'icon.svg'),
    });
  });

  test('stays deleted if somebody deletes it during the download', async () => {
    // Runs for both sources below: one without an icon, whose logo has to be found, and one with a
    // given address.
    answerImages(() => deleteSource(workspace, 'linear'));
    await createSource(workspace, input);
    await createSource(workspace, { ...input, icon: 'https://example.com/icon.svg' });
    expect(readdirSync(join(workspace, 'sources'))).toEqual([]);
  });

  test('needs only a name if it is an MCP source, and then looks for no logo', async () => {
    const fetching = vi.spyOn(globalThis, 'fetch');
    const config = await createSource(workspace, { name: 'New Source', provider: 'custom', type: 'mcp' });
    expect(config).toMatchObject({ name: 'New Source', enabled: true, type: 'mcp' });
    expect(loadWorkspaceSources(workspace)).toMatchObject([{ config }]);
    expect(fetching).not.toHaveBeenCalled();
  });

  test('that cannot be written to a full disk leaves its slug free', async ({ skip }) => {
    // Mounting needs special rights, so the test is skipped where it is not possible.
    if (spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', workspace]).status !== 0) skip();
    try {
      // 2 ** 17 bytes are 128 KiB, twice the size of the disk. The write fails, but what was
      // written before stays and takes up the space.
      expect(() => writeFileSync(join(workspace, 'filling'), Buffer.alloc(2 ** 17))).toThrow('ENOSPC');
      await expect(createSource(workspace, input)).rejects.toThrow('ENOSPC');
      expect(readdirSync(join(workspace, 'sources'))).toEqual([]);
    } finally {
      // Runs even if an expectation fails, so that no mount is left behind.
      spawnSync('umount', [workspace]);
    }
  });

  test('without connection data fails, and leaves nothing behind', async () => {
    const message = 'Invalid source config: root: Config must include type-specific configuration';
    // The input still has its `mcp` block, but the type "api" demands an `api` block. "root"
    // stands for the configuration as a whole.
    await expect(createSource(workspace, { ...input, type: 'api' })).rejects.toThrow(message);
    expect(readdirSync(workspace)).toEqual([]);
  });
});

test('a guide is split into its known sections', () => {
  // "api notes" and "API Notes" are the same section, and the later one wins. A heading of level
  // three stays inside its section, while an unknown one of level two ends the section before it.
  const raw = `# Linear
## Scope
Issues

### Not here
Billing
## api notes
Old
## Elsewhere
x
## Cache
\`\`\`json
{ "teams": [1] }
\`\`\`
## API Notes
New`;
  const cache = { teams: [1] };
  expect(parseGuideMarkdown(raw)).toEqual({ raw, scope: 'Issues\n\n### Not here\nBilling', apiNotes: 'New', cache });
  // Broken JSON in the cache gives no value instead of an error, so the rest of the guide stays
  // readable.
  expect(parseGuideMarkdown('## Cache\n```json\n{\n```').cache).toBeUndefined();
});

describe('validation', () => {
  const places = (config: unknown) => validateSourceConfig(config).errors.map(({ path }) => path);

  // The last column lists the places of all expected errors. A missing program is reported at
  // `mcp`, because that block has its own check, while a missing block is reported at the root.
  test.each([
    ['a good one', linear, []],
    ['no block of its type', { ...linear, type: 'api' }, ['root']],
    ['no program', { ...linear, mcp: { transport: 'stdio' } }, ['mcp']],
    ['no web address', { ...linear, mcp: { url: 'localhost:3000', authType: 'none' } }, ['mcp.url']],
    ['a wrong colour', { ...linear, brand: { color: 'pink' } }, ['brand.color']],
  ])('%s', (_, config, expected) => expect(places(config)).toEqual(expected));

  test('a folder is checked with its guide, and all folders together', () => {
    expect(validateAllSources(workspace)).toMatchObject({ valid: true, warnings: [{ file: 'sources/' }] });
    // Also creates the sources folder, which the two calls of `mkdirSync` below need, since they
    // do not create parents.
    write('linear', { ...linear, name: '' });
    mkdirSync(dirname(fileOf('empty')));
    mkdirSync(dirname(fileOf('broken')));
    writeFileSync(fileOf('broken'), '{');
    expect(validateSource(workspace, 'linear')).toMatchObject({
      errors: [{ file: 'config.json', path: 'name' }],
      warnings: [{ file: 'sources/linear/guide.md' }],
    });
    expect(validateSource(workspace, 'broken')).toMatchObject({
      errors: [{ file: 'sources/broken/config.json', message: expect.stringMatching('^Invalid JSON: ') }],
      warnings: [],
    });
    // One error for each folder: the empty name, the missing file and the broken JSON.
    expect(validateAllSources(workspace).errors).toHaveLength(3);
  });
});
