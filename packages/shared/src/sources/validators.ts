import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@zorva-agent/core/utils';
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
import { FolderSourceConfigSchema, LoadedSourceConfigSchema } from './schema.ts';

/**
 * Checks a configuration. If the slug equals `folderName`, it is not checked, because people may give a source's folder
 * any name.
 */
export function validateSourceConfig(config: unknown, folderName?: string): ValidationResult {
  const isNamed = isRecord(config) && config.slug === folderName;
  return validateValue(config, 'config.json', isNamed ? LoadedSourceConfigSchema : FolderSourceConfigSchema);
}

/** Checks a text before it is written as the configuration file of a source. */
export function validateSourceConfigContent(text: string, folderName?: string): ValidationResult {
  return validateJson(text, 'config.json', z.unknown(), (config) => validateSourceConfig(config, folderName).errors);
}

/** Checks the configuration in a source's folder, and whether the folder has a guide. */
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
        ...validateSourceConfig(config, slug).errors,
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
