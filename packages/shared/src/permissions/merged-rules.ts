import { join } from 'node:path';
import type { ApiEndpointRule, PermissionsConfigFile } from '@zorva-agent/core';
import { DOCS_DIR } from '../docs/index.ts';
import { createLogger, escapeRegex, toServerName, withServerNames } from '../utils/index.ts';
import { getDefaultPermissionsPath, getWorkspacePermissionsPath, patternOf, validateRegex } from './rules-file.ts';

const log = createLogger('permissions');

/** What Explore mode allows. Do not change this object, because all callers share it. */
export interface MergedPermissionsConfig {
  readonly blockedTools: ReadonlySet<string>;
  readonly readOnlyBashPatterns: readonly { regex: RegExp; source: string; comment?: string }[];
  readonly readOnlyMcpPatterns: readonly RegExp[];
  readonly allowedApiEndpoints: readonly { method: ApiEndpointRule['method']; pathPattern: RegExp }[];
  readonly allowedWritePaths: readonly string[];
  /** The mode's name and keyboard shortcut, for messages that refuse a call. */
  readonly displayName: string;
  readonly shortcutHint: string;
  /** The files where a person can add a rule, and the guide that explains how. */
  readonly permissionPaths?: { workspacePath: string; appDefaultPath: string; docsPath: string };
}

/** The rules of Explore mode if there are no files with rules. */
export const SAFE_MODE_CONFIG: MergedPermissionsConfig = {
  blockedTools: new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']),
  readOnlyBashPatterns: [],
  readOnlyMcpPatterns: [],
  allowedApiEndpoints: [],
  allowedWritePaths: [],
  displayName: 'Safe Mode',
  shortcutHint: 'SHIFT+TAB',
};

interface RulesFile {
  file: PermissionsConfigFile | null;
  /** Set if the file belongs to a source. */
  sourceSlug?: string;
}

/** Combines the rules of all files. A file can only add rules, and not remove those of another file. */
export function buildMergedConfig(workspaceRootPath: string, files: RulesFile[]): MergedPermissionsConfig {
  const all = files.map(({ file, sourceSlug }) => compileRules(file ?? {}, sourceSlug));
  return {
    ...SAFE_MODE_CONFIG,
    blockedTools: new Set([...SAFE_MODE_CONFIG.blockedTools, ...all.flatMap((rules) => rules.blockedTools)]),
    readOnlyBashPatterns: all.flatMap((rules) => rules.readOnlyBashPatterns),
    readOnlyMcpPatterns: all.flatMap((rules) => rules.readOnlyMcpPatterns),
    allowedApiEndpoints: all.flatMap((rules) => rules.allowedApiEndpoints),
    allowedWritePaths: all.flatMap((rules) => rules.allowedWritePaths),
    permissionPaths: {
      workspacePath: getWorkspacePermissionsPath(workspaceRootPath),
      appDefaultPath: getDefaultPermissionsPath(),
      docsPath: join(DOCS_DIR, 'permissions.md'),
    },
  };
}

/** Whether the rules allow an API call. GET is always allowed. */
export function isApiEndpointAllowed(method: string, path: string, rules: MergedPermissionsConfig): boolean {
  const upperMethod = method.toUpperCase();
  return (
    upperMethod === 'GET' ||
    rules.allowedApiEndpoints.some((rule) => rule.method === upperMethod && rule.pathPattern.test(path))
  );
}

function compileRules(file: PermissionsConfigFile, sourceSlug?: string) {
  return {
    blockedTools: (file.blockedTools ?? []).map((entry) => withServerNames(patternOf(entry))),
    readOnlyBashPatterns: (file.allowedBashPatterns ?? []).flatMap((entry) =>
      compile('bash pattern', patternOf(entry)).map((regex) => ({
        regex,
        source: patternOf(entry),
        comment: typeof entry === 'string' ? undefined : entry.comment,
      })),
    ),
    readOnlyMcpPatterns: (file.allowedMcpPatterns ?? [])
      .flatMap((entry) => compile('MCP pattern', withServerNames(patternOf(entry))))
      .map((regex) => (sourceSlug === undefined ? regex : scopeToSource(regex, sourceSlug))),
    allowedApiEndpoints: (file.allowedApiEndpoints ?? []).flatMap(({ method, path }) =>
      compile('API endpoint path pattern', path).map((pathPattern) => ({ method, pathPattern })),
    ),
    allowedWritePaths: (file.allowedWritePaths ?? []).map(patternOf),
  };
}

/** Compiles the pattern. Returns an empty list if it is invalid, so that the other rules still apply. */
function compile(kind: string, pattern: string): RegExp[] {
  // An empty pattern would match every call and allow it, so it is refused.
  const regex = pattern.trim() === '' ? null : validateRegex(pattern);
  if (regex) return [regex];
  log.debug(`Invalid ${kind}, skipping: ${pattern}`);
  return [];
}

/** Restricts a pattern of a source's file to the tools of that source. */
function scopeToSource(pattern: RegExp, slug: string): RegExp {
  return new RegExp(`^mcp__${escapeRegex(toServerName(slug))}__.*(?:${pattern.source})`);
}
