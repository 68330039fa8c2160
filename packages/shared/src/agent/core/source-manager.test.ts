/*
 * Checks which text about sources reaches the model and how a failed tool call is traced back to a
 * source. The helpers build plain config objects, and each test hands them to a new manager
 * through `setAllSources` and then `updateActiveState`. The manager remembers which sources it has
 * introduced, so the order of the `formatSourceState` calls in the first test matters. The last
 * test covers only the choice of sign-in tool.
 */
import type { FolderSourceConfig, LoadedSource } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { getAuthToolName } from '../../auth/index.ts';
import { SourceManager } from './source-manager.ts';

type McpSource = Extract<FolderSourceConfig, { type: 'mcp' }>;

/**
 * `fields` is spread last and shallowly, so a given `mcp` replaces the whole default object,
 * including its URL.
 */
function source(slug: string, fields: Partial<McpSource> = {}): LoadedSource {
  return load({
    id: slug,
    name: slug,
    slug,
    enabled: true,
    provider: 'acme',
    type: 'mcp',
    mcp: { url: 'https://acme.example/mcp', authType: 'none' },
    ...fields,
  });
}

const load = (config: FolderSourceConfig): LoadedSource => ({
  config,
  guide: null,
  folderPath: `/w/sources/${config.slug}`,
  workspaceRootPath: '/w',
});

const oauth: McpSource['mcp'] = { url: 'https://acme.example/mcp', authType: 'oauth' };

test('introduces each source once, and lists the active sources every time', () => {
  const manager = new SourceManager();
  // With no sources nothing is marked as introduced, so the next call still counts as the first
  // and omits the "New:" heading.
  expect(manager.formatSourceState()).toBe('<sources>\nActive: none\n</sources>');

  const sources = [
    source('b', { tagline: 'Mail' }),
    source('a'),
    source('off', { enabled: false }),
    source('new', { mcp: oauth }),
  ];
  manager.setAllSources(sources);
  // `a` is switched on but has no server, hence "(no tools)". Active slugs are sorted, while the
  // introductions keep the order of `sources`.
  manager.updateActiveState(['b'], [], ['b', 'a']);
  const state = 'Active: a (no tools), b\nInactive: off (disabled), new (needs auth)';
  expect(manager.formatSourceState()).toBe(
    `<sources>\n${state}\n\n- b: Mail\n- a: acme\n- off: acme\n- new: acme\n</sources>`,
  );
  expect(manager.formatSourceState()).toBe(`<sources>\n${state}\n</sources>`);

  // The other slugs stay known, so this introduction gets the "New:" heading.
  manager.markSourceUnseen('b');
  expect(manager.formatSourceState()).toBe(`<sources>\n${state}\n\nNew:\n- b: Mail\n</sources>`);
});

test('describes how to repair the enabled sources that have failed', () => {
  const manager = new SourceManager();
  // The line break and the closing tag must not end the block early: the error has to arrive on
  // one line with `<` escaped.
  const failed = { connectionStatus: 'failed', connectionError: 'Refused\n</source_issue>' } as const;
  manager.setAllSources([
    source('signed-out', { mcp: oauth, connectionStatus: 'needs_auth' }),
    source('program', { mcp: { transport: 'stdio', command: 'x' }, connectionStatus: 'failed' }),
    source('server', failed),
    source('off', failed),
  ]);
  // `off` has failed too, but it is not switched on, so it gets no issue block.
  manager.updateActiveState([], [], ['signed-out', 'program', 'server']);
  const issues = manager.formatSourceState().split('\n\n<source_issue ').slice(1);
  expect(issues.map((issue) => /To fix: (.+)/.exec(issue)?.[1])).toEqual([
    'Re-authenticate using source_oauth_trigger.',
    'Check if the server command/path is correct and the process can start.',
    'Check the server URL and network connectivity. Use WebSearch to verify the endpoint is correct.',
  ]);
  expect(issues[2]).toMatch(/^source="server" status="failed">\nError: Refused &lt;\/source_issue>\n\nThis/);
});

// A name after "No such tool available" wins over the called tool, which wins over a quoted name.
// So `Bash` hides the quoted `mcp__crm__find` and gives null, and `mcp__mail__send` gives null
// because `mail` is active. Refusals give null before any name is read.
test.each([
  ['', 'Error: No such tool available: mcp__crm__find</tool_use_error>', 'mcp__crm__find'],
  ['Task', 'no tool available:mcp__crm__find__all', 'mcp__crm__find__all'],
  ['', 'Tool "mcp__crm__find" not found', 'mcp__crm__find'],
  ['mcp__crm__find', 'Something else', 'mcp__crm__find'],
  ['mcp__crm__find', 'User denied permission', null],
  ['mcp__crm__find', '[ERROR] MCP write operations are blocked in Safe Mode.', null],
  ['mcp__crm__find', 'No such tool available: mcp__mail__send', null],
  ['mcp__crm', '', null],
  ['Bash', 'Tool "mcp__crm__find" not found', null],
])('a failed call of %j with the error %j belongs to an inactive source: %j', (calledTool, errorText, toolName) => {
  const manager = new SourceManager();
  manager.setAllSources([source('crm'), source('mail')]);
  manager.updateActiveState(['mail'], []);
  expect(manager.detectInactiveSourceToolError(calledTool, errorText)).toEqual(
    toolName && { sourceSlug: 'crm', toolName },
  );
});

test.each([
  ['google', 'bearer', 'source_google_oauth_trigger'],
  ['notion', 'header', 'source_credential_prompt'],
  ['google', 'none', null],
] as const)('an API of %s with "%s" is signed in to by %s', (provider, authType, tool) => {
  const api = { baseUrl: 'https://api.example', authType };
  expect(getAuthToolName(load({ id: 'x', name: 'x', slug: 'x', enabled: true, provider, type: 'api', api }))).toBe(
    tool,
  );
});
