/*
 * Reports the faults of rule files as issues to display, where loading would drop the faulty
 * rules. The checks for a single place pick a path and a label, and the file's text then goes
 * through validatePermissionsContent, which tests the JSON against the schema and compiles the
 * patterns. A source's slug is checked before a path is built from it.
 */
import { join } from 'node:path';
import type { PermissionsConfigFile } from '@zorva-agent/core';
import { isEntryName, listFolders } from '../utils/index.ts';
import {
  issuesOf,
  joinResults,
  toResult,
  validateFile,
  validateJson,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import {
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
  PermissionsConfigSchema,
  patternOf,
  validateRegex,
} from './rules-file.ts';

/** `file` is the file name to show in the results. */
export function validatePermissionsContent(text: string, file = 'permissions.json'): ValidationResult {
  return validateJson(text, file, PermissionsConfigSchema, (rules) => validatePermissionsConfig(rules, file));
}

export function validatePermissionsFile(path: string, file: string): ValidationResult {
  // A missing file is a warning and not an error, since workspaces and sources need not have one.
  return validateFile(
    path,
    file,
    issuesOf(file).warning('', 'Permissions file does not exist (using defaults)'),
    (text) => validatePermissionsContent(text, file),
  );
}

export function validateDefaultPermissions(): ValidationResult {
  return validatePermissionsFile(getDefaultPermissionsPath(), 'permissions/default.json');
}

export function validateWorkspacePermissions(workspaceRoot: string): ValidationResult {
  return validatePermissionsFile(getWorkspacePermissionsPath(workspaceRoot), 'permissions.json');
}

export function validateSourcePermissions(workspaceRoot: string, slug: string): ValidationResult {
  const file = `sources/${slug}/permissions.json`;
  // The slug comes from an agent, so it may be any text.
  if (!isEntryName(slug)) return toResult([issuesOf(file).error('', `Not the name of a source: ${slug}`)]);
  return validatePermissionsFile(getSourcePermissionsPath(workspaceRoot, slug), file);
}

/** Checks the rules of the application, of the workspace and of each of its sources. */
export function validateAllPermissions(workspaceRoot: string): ValidationResult {
  // Results come in the order application, workspace, sources. A source folder without a rule file
  // gives a warning, so it shows up too.
  return joinResults([
    validateDefaultPermissions(),
    validateWorkspacePermissions(workspaceRoot),
    ...listFolders(join(workspaceRoot, 'sources')).map((slug) => validateSourcePermissions(workspaceRoot, slug)),
  ]);
}

function validatePermissionsConfig(rules: PermissionsConfigFile, file: string): ValidationIssue[] {
  // Each pattern is paired with its place while the index is still known, because the filter below
  // shifts positions: with '^ls' and '(' in the list, the error names allowedBashPatterns[1].
  // Write paths and blocked tools get only the schema's check.
  const patterns = [
    ...(rules.allowedBashPatterns ?? []).map((entry, i) => [`allowedBashPatterns[${i}]`, patternOf(entry)] as const),
    ...(rules.allowedMcpPatterns ?? []).map((entry, i) => [`allowedMcpPatterns[${i}]`, patternOf(entry)] as const),
    ...(rules.allowedApiEndpoints ?? []).map(({ path }, i) => [`allowedApiEndpoints[${i}].path`, path] as const),
  ];
  return patterns
    .filter(([, pattern]) => !validateRegex(pattern))
    .map(([place, pattern]) => issuesOf(file).error(place, `${place}: Invalid regex pattern: ${pattern}`));
}
