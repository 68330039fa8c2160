import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionPattern, PermissionsConfigFile } from '@zorva-agent/core';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger, isEntryName, readJsonFileSync } from '../utils/index.ts';
import { ifGiven, listOf } from '../validation/index.ts';

const log = createLogger('permissions');

// Reads the files with the rules of Explore mode. The application has one such file, and each workspace and each source
// may have one.

export function getAppPermissionsDir(): string {
  return join(CONFIG_DIR, 'permissions');
}

export function getDefaultPermissionsPath(): string {
  return join(getAppPermissionsDir(), 'default.json');
}

export function getWorkspacePermissionsPath(workspaceRootPath: string): string {
  return join(workspaceRootPath, 'permissions.json');
}

/** Throws if the slug would lead out of the sources folder. */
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
/** Like `PermissionsConfigSchema`, but leaves out invalid rules instead of failing. */
export const usableRules = rulesFile(listOf);

/** Returns null if the file is missing. Throws if the file is invalid; the message says where the error is. */
export function readPermissionsFile(path: string): PermissionsConfigFile | null {
  if (!existsSync(path)) return null;
  const { data, error } = PermissionsConfigSchema.safeParse(readJsonFileSync(path));
  if (error) throw new Error(z.prettifyError(error));
  return data;
}

/**
 * Returns the valid rules of a file, or null if the file is missing or unreadable. If an entry of `blockedTools` is
 * invalid, returns only the other blocked tools, because the file's remaining rules might allow the tool that the
 * invalid entry should block.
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

/** Returns the compiled pattern, or null if it is invalid. */
export function validateRegex(pattern: string): RegExp | null {
  try {
    return new RegExp(pattern);
  } catch {
    return null;
  }
}
