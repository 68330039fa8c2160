/*
 * Runs the permission rules against real files: the tests write JSON into CONFIG_DIR and a
 * workspace below it, then compare what installation, merging and validation make of it. Every
 * test begins with a new, empty workspace and no default file. The tests of the start load fresh
 * copies of the modules, while merged rules come from the one permissionsConfigCache imported
 * here, so a test that changes a file after reading it has to invalidate the cache itself.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { CONFIG_DIR } from '../directories/index.ts';
import {
  getDefaultPermissionsPath,
  isApiEndpointAllowed,
  permissionsConfigCache,
  validateAllPermissions,
  validatePermissionsContent,
  validateSourcePermissions,
} from './index.ts';

const APPLICATION = join(import.meta.dirname, '../../../../apps/desktop');
const builtIn = JSON.parse(readFileSync(join(APPLICATION, 'resources/permissions/default.json'), 'utf8'));
const defaultFile = getDefaultPermissionsPath();
let workspace: string;

beforeEach(() => {
  rmSync(CONFIG_DIR, { recursive: true, force: true });
  mkdirSync(CONFIG_DIR);
  workspace = mkdtempSync(join(CONFIG_DIR, 'workspace-'));
  // The cache outlives a test. The random name of the workspace separates the other entries, but
  // the path of the default file is the same each time, so its rules have to be dropped.
  permissionsConfigCache.invalidateDefaults();
});

function write(file: string, content: unknown): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

const writeSource = (slug: string, rules: unknown) =>
  write(join(workspace, 'sources', slug, 'permissions.json'), rules);
const mergedRules = (...activeSourceSlugs: string[]) =>
  permissionsConfigCache.getMergedConfig({ workspaceRootPath: workspace, activeSourceSlugs });

describe('at start', () => {
  /** Loads the module again, because each process installs the rules only once. */
  async function start(): Promise<void> {
    // Later imports yield new module instances after this. The assets root has to be set on the
    // new directories module, before the rules are installed, because the copy imported at the top
    // is another instance.
    vi.resetModules();
    const { setBundledAssetsRoot } = await import('../directories/index.ts');
    setBundledAssetsRoot(APPLICATION);
    const { ensureDefaultPermissions } = await import('./index.ts');
    ensureDefaultPermissions();
  }
  const installed = () => JSON.parse(readFileSync(defaultFile, 'utf8'));
  const keptFiles = () => readdirSync(dirname(defaultFile)).filter((name) => name !== 'default.json');

  test('the built-in rules are installed, and every one of them can be used', async () => {
    await start();
    expect(installed()).toEqual(builtIn);
    expect(validateAllPermissions(workspace).errors).toEqual([]);
    const { readOnlyBashPatterns } = mergedRules();
    // Merging drops patterns that do not compile, so equal lengths show that none of the built-in
    // ones was lost.
    expect(readOnlyBashPatterns).toHaveLength(builtIn.allowedBashPatterns.length);
    const isReadOnly = (command: string) => readOnlyBashPatterns.some(({ regex }) => regex.test(command));
    expect(['ls -la', 'git -C /x --no-pager log', 'gh api repos', 'Get-ChildItem'].filter(isReadOnly)).toHaveLength(4);
    expect(['rm -rf x', 'git push', 'gh api x --method POST', 'env rm x'].filter(isReadOnly)).toEqual([]);
  });

  test("an older file gets the new rules after the user's own, and keeps everything else, even an invalid rule", async () => {
    const own = [null, '^deploy --dry-run$', { pattern: '^ls\\b', comment: 'mine' }];
    write(defaultFile, { note: 'by hand', version: '2026-01-01', allowedBashPatterns: own, blockedTools: ['Task'] });
    await start();
    const rules = installed();
    expect(rules).toMatchObject({ note: 'by hand', version: builtIn.version, blockedTools: ['Task'] });
    expect(rules.allowedBashPatterns.slice(0, 3)).toEqual(own);
    // The three own entries stay, null included, and the built-in patterns follow except the one
    // that the user's entry for ls already covers: 3 + (n - 1) = 2 + n.
    expect(rules.allowedBashPatterns).toHaveLength(2 + builtIn.allowedBashPatterns.length);
    expect(rules.allowedMcpPatterns).toEqual(builtIn.allowedMcpPatterns);
  });

  test('a file of the same version stays as it is', async () => {
    write(defaultFile, { version: builtIn.version, allowedBashPatterns: ['^mine$', '('] });
    await start();
    expect(installed().allowedBashPatterns).toEqual(['^mine$', '(']);
  });

  test('a damaged file is kept beside the built-in one', async () => {
    // Valid JSON, but with a string where the schema wants a list. That makes the whole file
    // damaged, and even a version ahead of the built-in one does not keep it in place.
    const damaged = JSON.stringify({ version: '2099-01-01', allowedBashPatterns: '^mine$' });
    write(defaultFile, damaged);
    await start();
    expect(installed()).toEqual(builtIn);
    expect(keptFiles()).toHaveLength(1);
    expect(readFileSync(join(dirname(defaultFile), keptFiles().join()), 'utf8')).toBe(damaged);
  });
});

describe('merged rules', () => {
  test('combine all files, sorted by source, and are cached until a file changes', () => {
    write(defaultFile, { allowedBashPatterns: ['^ls'], blockedTools: ['Task'] });
    write(join(workspace, 'permissions.json'), {
      allowedBashPatterns: ['^make', '('],
      allowedWritePaths: ['~/notes/**'],
    });
    writeSource('a', { allowedBashPatterns: [{ pattern: '^a', comment: 'of a' }], blockedTools: ['mcp__a__drop'] });
    writeSource('b', { allowedBashPatterns: ['^b'] });
    const both = mergedRules('b', 'a');
    // The order is application, workspace, then sources by slug, although 'b' was asked for first.
    // The workspace's '(' does not compile and is missing.
    expect(both.readOnlyBashPatterns.map(({ source }) => source)).toEqual(['^ls', '^make', '^a', '^b']);
    expect(both.readOnlyBashPatterns[2]).toMatchObject({ regex: /^a/, comment: 'of a' });
    expect(both.allowedWritePaths).toEqual(['~/notes/**']);
    expect([...both.blockedTools]).toEqual(['Write', 'Edit', 'MultiEdit', 'NotebookEdit', 'Task', 'mcp__a__drop']);

    // Both results are kept to compare by identity: toBe passes only if the cache returns the same
    // object, so it shows which entries an invalidation spared.
    const [none, b] = [mergedRules(), mergedRules('b')];
    expect(mergedRules('a', 'b')).toBe(both);
    writeSource('a', {});
    permissionsConfigCache.invalidateSource(workspace, 'a');
    expect(mergedRules('a', 'b').readOnlyBashPatterns).toHaveLength(3);
    expect(mergedRules('b')).toBe(b);
    permissionsConfigCache.invalidateWorkspace(`${workspace}-2`);
    expect(mergedRules()).toBe(none);
    permissionsConfigCache.invalidateWorkspace(workspace);
    expect(mergedRules('b')).not.toBe(b);
  });

  test("a source's patterns allow none of another source's tools", () => {
    // The second pattern does not compile alone, but would if pasted into a group: (?:x)|(?:y) has
    // a second branch without the source's prefix and would match mcp__wiki__y. A pattern
    // therefore has to be checked before it is wrapped.
    writeSource('tracker', { allowedMcpPatterns: ['list|delete', 'x)|(?:y'] });
    const isReadOnly = (tool: string) => mergedRules('tracker').readOnlyMcpPatterns.some((regex) => regex.test(tool));
    expect(['mcp__tracker__list_issues', 'mcp__tracker__get_list', 'mcp__tracker__delete'].every(isReadOnly)).toBe(
      true,
    );
    expect(['mcp__wiki__list', 'mcp__wiki__delete', 'mcp__wiki__y', 'x_mcp__tracker__list'].some(isReadOnly)).toBe(
      false,
    );
  });

  test('a blank pattern allows nothing', () => {
    // An empty expression matches any text, so a blank path that was kept would allow POST to
    // /delete.
    const allowedApiEndpoints = ['', '^/search$'].map((path) => ({ method: 'POST', path }));
    write(defaultFile, { allowedBashPatterns: ['', ' '], allowedMcpPatterns: [''], allowedApiEndpoints });
    const rules = mergedRules();
    expect(rules).toMatchObject({ readOnlyBashPatterns: [], readOnlyMcpPatterns: [] });
    const isAllowed = (method: string, path: string) => isApiEndpointAllowed(method, path, rules);
    expect([isAllowed('post', '/search'), isAllowed('get', '/x')]).toEqual([true, true]);
    expect([isAllowed('POST', '/delete'), isAllowed('PUT', '/search')]).toEqual([false, false]);
  });

  test('an invalid rule is ignored, but an invalid rule in "blockedTools" makes the file allow nothing', () => {
    // The number is no pattern, and the schema knows methods in capitals only, so both rules drop
    // out while '^ls' stays.
    const allowed = { allowedBashPatterns: ['^ls', 1], allowedApiEndpoints: [{ method: 'get', path: '/' }] };
    write(defaultFile, { ...allowed, blockedTools: ['Task'] });
    write(join(workspace, 'permissions.json'), {
      allowedMcpPatterns: ['x'],
      blockedTools: ['WebFetch', { name: 'x' }],
    });
    // A string instead of a list spoils the whole file, not just one rule, so the valid MCP
    // pattern beside it is lost too.
    writeSource('a', { allowedBashPatterns: '^a', allowedMcpPatterns: ['x'] });
    const rules = mergedRules('a');
    expect(rules.readOnlyBashPatterns).toMatchObject([{ source: '^ls' }]);
    expect(rules).toMatchObject({ readOnlyMcpPatterns: [], allowedApiEndpoints: [] });
    expect([...rules.blockedTools].slice(4)).toEqual(['Task', 'WebFetch']);
  });
});

describe('validation', () => {
  test('names each pattern that does not compile', () => {
    // The '(' among the write paths is expected to give no error, because validation does not
    // compile write paths as regular expressions.
    const rules = {
      allowedBashPatterns: ['^ls', { pattern: '(' }],
      allowedApiEndpoints: [{ method: 'GET', path: '[' }],
      allowedWritePaths: ['('],
    };
    expect(validatePermissionsContent(JSON.stringify(rules), 'x.json').errors).toMatchObject([
      { file: 'x.json', path: 'allowedBashPatterns[1]', message: 'allowedBashPatterns[1]: Invalid regex pattern: (' },
      { path: 'allowedApiEndpoints[0].path', message: 'allowedApiEndpoints[0].path: Invalid regex pattern: [' },
    ]);
  });

  test('covers the application, the workspace and each source', () => {
    writeSource('a', '{');
    mkdirSync(join(workspace, 'sources/b'));
    const { errors, warnings } = validateAllPermissions(workspace);
    expect(errors.map(({ file }) => file)).toEqual(['sources/a/permissions.json']);
    const missing = ['permissions/default.json', 'permissions.json', 'sources/b/permissions.json'];
    expect(warnings.map(({ file }) => file)).toEqual(missing);
  });

  test('reads no file outside the folder of sources', () => {
    // From the sources folder, '..' would lead to this existing, valid file, so the result can be
    // false only because the slug is refused.
    write(join(workspace, 'permissions.json'), {});
    expect(validateSourcePermissions(workspace, '..').valid).toBe(false);
  });
});
