/*
 * Checks one source and writes a report for the agent. Each check returns lines, and the marker at
 * the start of a line is the only sign of its severity: `testSource` reads the verdict and
 * `isError` from the finished lines. The order of the steps matters, because the sign-in may renew
 * the token that the connection test sends, and `record` needs the results of both. `record` then
 * writes the outcome to the configuration file, but only if that file is valid and still the one
 * that was tested.
 */
import { statSync } from 'node:fs';
import { extname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { FolderSourceConfig, LoadedSource } from '@zorva-agent/core';
import { getSourceCredentialManager, refreshOAuthTokensIfNeeded } from '@zorva-agent/shared/auth';
import { DOC_REFS } from '@zorva-agent/shared/docs';
import { isEmoji, isIconUrl } from '@zorva-agent/shared/icons';
import { defineTool, errorResponse, type ToolAnswer } from '@zorva-agent/shared/mcp';
import { formatBytes } from '@zorva-agent/shared/source-servers/api';
import {
  getSourcePath,
  loadSource,
  loadSourceConfig,
  saveSourceConfig,
  validateSource,
} from '@zorva-agent/shared/sources';
import { createLogger, isEntryName, isFolder } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { testConnection, type ConnectionTest } from './connection-test.ts';
import { nameWayIn, type SourceToolContext } from './sign-in-request.ts';

const log = createLogger('session-tools');

export const sourceTestTool = defineTool({
  name: 'source_test',
  displayName: 'Test Source',
  isHarmless: true,
  description: `Validate and test a source configuration.

1. **Schema validation**: checks config.json
2. **Icon handling**: checks the configured icon
3. **Completeness check**: warns about a missing guide.md, icon or tagline
4. **Connection test**: tries whether the source is reachable
5. **Authentication status**: says whether the source is signed in

**Reference:** ${DOC_REFS.sources}`,
  input: z.object({ sourceSlug: z.string().describe('The slug of the source to test') }),
  run: ({ workspacePath }: SourceToolContext, { sourceSlug }, signal) => testSource(workspacePath, sourceSlug, signal),
});

async function testSource(root: string, slug: string, signal: AbortSignal): Promise<ToolAnswer> {
  // The slug becomes part of a path, so it must be a plain name. Otherwise "../sources/shop" would
  // lead back to an existing folder and be accepted.
  if (!isEntryName(slug) || !isFolder(getSourcePath(root, slug))) {
    return errorResponse(`Source '${slug}' not found in workspace.`);
  }
  // Collected before loading, because a source can load in spite of faults, and if it does not,
  // these lines explain why. A fault without a path shows just its message.
  const faults = validateSource(root, slug).errors.map(({ path, message }) => `  - ${path && `${path}: `}${message}`);
  const source = loadSource(root, slug);
  if (!source) return errorResponse([`Failed to load source config for '${slug}'.`, ...faults].join('\n'));

  // Checks the sign-in first, because this renews an expired token, which the connection test needs.
  const authentication = await checkAuthentication(source);
  const connection = await testConnection(source, signal);
  // Each inner array is a section, and `flatMap` puts an empty line after it. `record` runs while
  // this list is built, and its section appears only if the file was really saved.
  const lines = [
    ['## Schema Validation', faults.length > 0 ? '✗ Config schema invalid:' : '✓ Config schema valid', ...faults],
    ['## Icon Status', ...checkIcon(source)],
    ['## Completeness Check', ...checkGuide(source), ...checkTagline(source.config), `✓ Name: "${source.config.name}"`],
    ['## Connection Test', ...connection.lines],
    ['## Authentication', ...authentication],
    ...(record(source, connection, has('⚠', authentication)) ? [['_Config updated with test results._']] : []),
  ].flatMap((section) => [...section, '']);

  // One ✗ outweighs any number of ⚠. An API that returns 404 gives a warning, so `isError` stays
  // false.
  const isError = has('✗', lines);
  const passed = has('⚠', lines) ? '⚠ Validation passed with warnings' : '✓ Validation passed';
  const verdict = `**Result: ${isError ? '✗ Validation failed with errors' : passed}**`;
  return { text: [...lines, '---', verdict].join('\n'), isError };
}

/**
 * Looks at the first character only, so indented hints do not influence the verdict.
 */
function has(marker: '✗' | '⚠', lines: string[]): boolean {
  return lines.some((line) => line.startsWith(marker));
}

function checkIcon({ config, iconPath }: LoadedSource): string[] {
  const { icon = '' } = config;
  // A file wins over the `icon` field. For icon.png the line shows "PNG".
  if (iconPath) return [`✓ Icon file exists (${extname(iconPath).slice(1).toUpperCase()})`];
  if (isIconUrl(icon)) return [`✓ Icon URL configured: ${icon}`];
  if (isEmoji(icon)) return [`✓ Emoji icon configured: ${icon}`];
  return [
    '⚠ No icon configured',
    '  Options:',
    '  - Add icon.png or icon.svg to source folder',
    '  - Set "icon" field to a URL or emoji in config.json',
    ...(config.type === 'api' ? [`  - Icon may be auto-fetched from ${new URL(config.api.baseUrl).hostname}`] : []),
  ];
}

function checkGuide({ guide, folderPath }: LoadedSource): string[] {
  const size = statSync(join(folderPath, 'guide.md'), { throwIfNoEntry: false })?.size;
  // Compares with undefined because an empty guide.md has the size 0 and still exists.
  if (size === undefined) {
    return ['⚠ No guide.md file', '  Recommended: Add guide.md with usage instructions for the agent'];
  }
  // The file is there but the loaded source has no guide, so there are no words to count.
  if (!guide) return ['✓ guide.md exists'];
  // `match` returns null, not an empty array, if the guide has no words.
  const words = guide.raw.match(/\S+/g)?.length ?? 0;
  return [
    `✓ guide.md exists (${words} words, ${size < 1024 ? `${size} bytes` : formatBytes(size)})`,
    ...(words < 50 ? ['  ℹ Guide is short - consider adding more context'] : []),
  ];
}

function checkTagline(config: FolderSourceConfig): string[] {
  const { tagline } = config;
  if (tagline) {
    // 100 characters still pass without a hint; 101 get one.
    const hint = tagline.length > 100 ? ['  ℹ Tagline is long - consider shortening to < 100 chars'] : [];
    return [`✓ Tagline: "${tagline}"`, ...hint];
  }
  return 'description' in config && config.description
    ? ['⚠ Found "description" field instead of "tagline"', '  Rename "description" to "tagline" in config.json']
    : ['⚠ No tagline configured', '  Add "tagline": "Brief description" to config.json'];
}

async function checkAuthentication(source: LoadedSource): Promise<string[]> {
  const { config } = source;
  const wayIn = nameWayIn(source);
  if (!wayIn) return ['ℹ Source does not require authentication'];
  if (!config.isAuthenticated) return ['⚠ Source not authenticated', wayIn];
  const credentials = getSourceCredentialManager();
  // The token is read before and after the refresh, since a difference between the two is what
  // shows a renewal. An expired token reads as null, so its replacement counts as refreshed.
  const before = await credentials.getToken(source);
  await refreshOAuthTokensIfNeeded([source]);
  const token = await credentials.getToken(source);
  return token
    ? [`✓ Source is authenticated (token ${token === before ? 'valid' : 'refreshed'})`]
    : ['⚠ Source marked authenticated but token missing or refresh failed', '  Re-authenticate to refresh credentials'];
}

/** Saves the result for the source's page. Returns whether the result was saved. */
function record(tested: LoadedSource, { outcome }: ConnectionTest, lacksSignIn: boolean): boolean {
  const { workspaceRootPath: root } = tested;
  // Reads the file anew, because the connection test can take seconds and `tested` holds the state
  // from before it.
  const config = loadSourceConfig(root, tested.config.slug);
  // Saves nothing if the file has changed while the test was running.
  if (!config || !isDeepStrictEqual(config, tested.config) || !validateSource(root, config.slug).valid) return false;
  try {
    // Spreading false or undefined adds nothing. With a missing sign-in or an unclear result, only
    // `lastTestedAt` changes, so a status like "needs_auth" survives a successful request.
    saveSourceConfig(root, { ...config, ...(!lacksSignIn && outcome), lastTestedAt: Date.now() });
    return true;
  } catch (error) {
    // A failed save does not spoil the test. The report is then returned without the note about
    // the update.
    log.debug(`Cannot note the outcome for ${config.slug}:`, error);
    return false;
  }
}
