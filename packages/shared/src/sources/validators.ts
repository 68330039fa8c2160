import { existsSync } from 'node:fs';
import { join } from 'node:path';
import * as z from 'zod';
import { isEntryName } from '../utils/index.ts';
import {
  issuesOf,
  toResult,
  validateFile,
  validateFolders,
  validateJson,
  validateValue,
  type ValidationResult,
} from '../validation/index.ts';
import { getWorkspaceSourcesPath } from '../workspaces/index.ts';
import { FolderSourceConfigSchema } from './schema.ts';

export function validateSourceConfig(config: unknown): ValidationResult {
  return validateValue(config, 'config.json', FolderSourceConfigSchema);
}

/** Checks a text that is to be a source's configuration file. */
export function validateSourceConfigContent(text: string): ValidationResult {
  return validateJson(text, 'config.json', FolderSourceConfigSchema);
}

/** Checks a source's folder: its configuration, and whether it has a guide. */
export function validateSource(workspaceRoot: string, slug: string): ValidationResult {
  const folder = join(getWorkspaceSourcesPath(workspaceRoot), slug);
  const name = `sources/${slug}/config.json`;
  const { error } = issuesOf(name);
  if (!isEntryName(slug) || !existsSync(folder)) {
    return toResult([error('', `Source folder '${slug}' does not exist`)]);
  }
  const noGuide = issuesOf(`sources/${slug}/guide.md`).warning(
    '',
    'guide.md not found (recommended for usage guidelines)',
  );
  return validateFile(
    join(folder, 'config.json'),
    name,
    error('', 'config.json not found', 'Create a config.json file in the source folder'),
    (text) =>
      validateJson(text, name, z.unknown(), (config) => [
        ...validateSourceConfig(config).errors,
        ...(existsSync(join(folder, 'guide.md')) ? [] : [noGuide]),
      ]),
    'Invalid JSON',
  );
}

export function validateAllSources(workspaceRoot: string): ValidationResult {
  const { warning } = issuesOf('sources/');
  return validateFolders(
    getWorkspaceSourcesPath(workspaceRoot),
    warning('', 'Sources directory does not exist (no sources configured)'),
    warning('', 'No sources configured'),
    (slug) => validateSource(workspaceRoot, slug),
  );
}
