import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionPattern, PermissionsConfigFile } from '@zorva-agent/core';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger, isEntryName, readJsonFileSync } from '../utils/index.ts';
import { ifGiven, listOf } from '../validation/index.ts';

const log = createLogger('permissions');

// What Explore mode lets through stands in files: one of the application, one of each workspace, one of each source.

export function getAppPermissionsDir(): string {
  return join(CONFIG_DIR, 'permissions');
}

export function getDefaultPermissionsPath(): string {
  return join(getAppPermissionsDir(), 'default.json');
}

export function getWorkspacePermissionsPath(workspaceRootPath: string): string {
  return join(workspaceRootPath, 'permissions.json');
}

/** Fails for a slug that leads out of the folder of sources. */
export function getSourcePermissionsPath(workspaceRootPath: string, sourceSlug: string): string {
  if (!isEntryName(sourceSlug)) throw new Error(`Not the name of a source: ${sourceSlug}`);
  return join(workspaceRootPath, 'sources', sourceSlug, 'permissions.json');
}

const PatternSchema = z.union([z.string(), z.object({ pattern: z.string(), comment: ifGiven(z.string()) })]);

const ApiEndpointRuleSchema = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS']),
  path: z.string(),
  comment: ifGiven(z.string()),
});

const rulesFile = (list: <Rule>(schema: z.ZodType<Rule>) => z.ZodType<Rule[]>): z.ZodType<PermissionsConfigFile> =>
  z.object({
    version: ifGiven(z.string()),
    allowedBashPatterns: ifGiven(list(PatternSchema)),
    allowedMcpPatterns: ifGiven(list(PatternSchema)),
    allowedApiEndpoints: ifGiven(list(ApiEndpointRuleSchema)),
    allowedWritePaths: ifGiven(list(PatternSchema)),
    blockedTools: ifGiven(list(PatternSchema)),
  });

export const PermissionsConfigSchema = rulesFile(z.array);
/** Leaves out faulty rules. */
export const usableRules = rulesFile(listOf);

/** Null for a missing file. One that is damaged fails, and says where. */
export function readPermissionsFile(path: string): PermissionsConfigFile | null {
  if (!existsSync(path)) return null;
  const { data, error } = PermissionsConfigSchema.safeParse(readJsonFileSync(path));
  if (error) throw new Error(z.prettifyError(error));
  return data;
}

/**
 * The rules of a file that can be used; null when there are none. A faulty rule costs only itself. But when it is one of
 * `blockedTools`, the file allows nothing: that may be the very tool which it was to block.
 */
export function loadPermissionsFile(path: string): PermissionsConfigFile | null {
  try {
    if (!existsSync(path)) return null;
    const content = readJsonFileSync(path);
    const rules = usableRules.parse(content);
    const { error } = PermissionsConfigSchema.safeParse(content);
    if (!error) return rules;
    log.debug(`${path} has faulty rules:`, z.prettifyError(error));
    const isBlockUnclear = error.issues.some((issue) => issue.path[0] === 'blockedTools');
    return isBlockUnclear ? { blockedTools: rules.blockedTools } : rules;
  } catch (error) {
    log.debug(`${path} cannot be used:`, error);
    return null;
  }
}

export function patternOf(entry: PermissionPattern): string {
  return typeof entry === 'string' ? entry : entry.pattern;
}

/** The compiled expression, or null. */
export function validateRegex(pattern: string): RegExp | null {
  try {
    return new RegExp(pattern);
  } catch {
    return null;
  }
}
