import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionPattern, PermissionsConfigFile } from '@zorva-agent/core';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import { createLogger, isEntryName, readJsonFileSync } from '../utils/index.ts';
import { ifGiven } from '../validation/index.ts';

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

export const PermissionsConfigSchema: z.ZodType<PermissionsConfigFile> = z.object({
  version: ifGiven(z.string()),
  allowedBashPatterns: ifGiven(z.array(PatternSchema)),
  allowedMcpPatterns: ifGiven(z.array(PatternSchema)),
  allowedApiEndpoints: ifGiven(z.array(ApiEndpointRuleSchema)),
  allowedWritePaths: ifGiven(z.array(PatternSchema)),
  blockedTools: ifGiven(z.array(PatternSchema)),
});

/** Null for a missing file. One that is damaged fails, and says where. */
export function readPermissionsFile(path: string): PermissionsConfigFile | null {
  if (!existsSync(path)) return null;
  const { data, error } = PermissionsConfigSchema.safeParse(readJsonFileSync(path));
  if (error) throw new Error(z.prettifyError(error));
  return data;
}

/** The rules of a file that holds some. One that is damaged counts as missing, and the log says why. */
export function loadPermissionsFile(path: string): PermissionsConfigFile | null {
  try {
    return readPermissionsFile(path);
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
