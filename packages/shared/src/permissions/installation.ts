import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionPattern, PermissionsConfigFile } from '@zorva-agent/core';
import { getBundledAssetsDir } from '../directories/index.ts';
import {
  atomicWriteFileSync,
  createLogger,
  keepDamagedFile,
  readJsonFileSync,
  writeJsonFileSync,
} from '../utils/index.ts';
import { getAppPermissionsDir, getDefaultPermissionsPath, patternOf, usableRules } from './rules-file.ts';

const log = createLogger('permissions');

let isEnsured = false;

/**
 * Installs the built-in rules in the configuration folder. If the file already exists, adds only the rules that are
 * newer than the file's version. Only the first call in a process has an effect.
 */
export function ensureDefaultPermissions(): void {
  if (isEnsured) return;
  isEnsured = true;
  mkdirSync(getAppPermissionsDir(), { recursive: true });
  const assets = getBundledAssetsDir('permissions');
  if (!assets) return;
  try {
    installRules(join(assets, 'default.json'), getDefaultPermissionsPath());
  } catch (error) {
    log.debug('Migration error:', error);
  }
}

function installRules(bundledFile: string, file: string): void {
  const bundledText = readFileSync(bundledFile);
  keepDamagedFile(file, readRulesFile);
  if (!existsSync(file)) {
    atomicWriteFileSync(file, bundledText, { flush: true });
    return log.debug('Installed default.json');
  }
  const installed = readRulesFile(file);
  const bundled = readRulesFile(bundledFile);
  if (versionOf(bundled) <= versionOf(installed)) {
    return log.debug(`Already up to date: ${versionOf(installed)}`);
  }
  writeJsonFileSync(file, migratePermissions(installed, bundled));
  log.debug(`Migrated from ${versionOf(installed)} to ${versionOf(bundled)}`);
}

/** Returns the installed rules, followed by the built-in rules that are missing. Keeps everything else in the file. */
function migratePermissions(installed: PermissionsConfigFile, bundled: PermissionsConfigFile): PermissionsConfigFile {
  const { allowedBashPatterns, allowedMcpPatterns } = usableRules.parse(installed);
  const newBash = findNewEntries(allowedBashPatterns, bundled.allowedBashPatterns);
  const newMcp = findNewEntries(allowedMcpPatterns, bundled.allowedMcpPatterns);
  log.debug(`Adding ${newBash.length} new bash patterns, ${newMcp.length} new MCP patterns`);
  return {
    ...installed,
    version: bundled.version,
    allowedBashPatterns: [...(installed.allowedBashPatterns ?? []), ...newBash],
    allowedMcpPatterns: [...(installed.allowedMcpPatterns ?? []), ...newMcp],
  };
}

function findNewEntries(installed: PermissionPattern[] = [], bundled: PermissionPattern[] = []): PermissionPattern[] {
  const known = new Set(installed.map(patternOf));
  return bundled.filter((entry) => !known.has(patternOf(entry)));
}

/** Versions are ISO dates, so they can be compared as texts. */
function versionOf({ version }: PermissionsConfigFile): string {
  return version || '2000-01-01';
}

/** Returns the file's content unchanged, including invalid rules and unknown fields. */
function readRulesFile(file: string): PermissionsConfigFile {
  const content = readJsonFileSync(file);
  if (!isRulesFile(content)) throw new Error(`Not a file of permission rules: ${file}`);
  return content;
}

function isRulesFile(content: unknown): content is PermissionsConfigFile {
  return usableRules.safeParse(content).success;
}
