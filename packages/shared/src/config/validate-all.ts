import { CONFIG_DIR } from '../directories/index.ts';
import { validateHooks, validateHooksContent } from '../hooks/index.ts';
import { validateLabels, validateLabelsContent } from '../labels/storage.ts';
import { validateAllPermissions, validatePermissionsContent } from '../permissions/index.ts';
import { validateAllSkills, validateSkillContent } from '../skills/index.ts';
import { validateAllSources, validateSourceConfigContent } from '../sources/index.ts';
import { validateStatuses, validateStatusesContent } from '../statuses/index.ts';
import { validateToolIcons, validateToolIconsContent } from '../tool-icons/index.ts';
import { normalizePath } from '../utils/index.ts';
import { joinResults, type ValidationResult } from '../validation/index.ts';
import { validateViews, validateViewsContent } from '../views/validate.ts';
import { validateConfig, validatePreferences } from './validate-config.ts';
import { workspaceFileAt, type WatchedFile } from './watched-files.ts';

/**
 * Checks the application's own files. If `sourcesRoot` is given, also checks the sources of that workspace. If
 * `workspaceRoot` is given, also checks the other files of that workspace.
 */
export function validateAll(sourcesRoot?: string, workspaceRoot?: string): ValidationResult {
  return joinResults([
    validateConfig(),
    validatePreferences(),
    validateToolIcons(),
    ...(sourcesRoot ? [validateAllSources(sourcesRoot)] : []),
    ...(workspaceRoot
      ? [validateAllSkills, validateStatuses, validateLabels, validateViews, validateHooks, validateAllPermissions].map(
          (validate) => validate(workspaceRoot),
        )
      : []),
  ]);
}

const CHECKS = {
  source: validateSourceConfigContent,
  skill: validateSkillContent,
  statuses: validateStatusesContent,
  labels: validateLabelsContent,
  views: validateViewsContent,
  hooks: validateHooksContent,
  permissions: (text, _slug, file) => validatePermissionsContent(text, file),
  'tool-icons': validateToolIconsContent,
} satisfies Record<string, (text: string, slug: string, file: string) => ValidationResult>;

/** A configuration file whose content is checked before an agent may write it. */
export interface ConfigFileDetection {
  type: keyof typeof CHECKS;
  /** The source or skill that the file belongs to. */
  slug?: string;
  /** The path relative to the workspace's folder or the configuration folder. */
  displayFile: string;
}

const CHECKED_AS: Partial<Record<WatchedFile['kind'], ConfigFileDetection['type']>> = {
  'source-config': 'source',
  skill: 'skill',
  statuses: 'statuses',
  labels: 'labels',
  views: 'views',
  hooks: 'hooks',
  'workspace-permissions': 'permissions',
  'source-permissions': 'permissions',
};

export function detectConfigFileType(filePath: string, workspaceRoot: string): ConfigFileDetection | null {
  const displayFile = pathBelow(workspaceRoot, filePath);
  const file = workspaceFileAt(displayFile);
  const type = file && CHECKED_AS[file.kind];
  return type ? { type, slug: 'slug' in file ? file.slug : undefined, displayFile } : null;
}

export function detectAppConfigFileType(filePath: string): ConfigFileDetection | null {
  const displayFile = pathBelow(CONFIG_DIR, filePath);
  return displayFile === 'tool-icons/tool-icons.json' ? { type: 'tool-icons', displayFile } : null;
}

/**
 * Checks the new content of a file. The first argument is the result of `detectConfigFileType` or
 * `detectAppConfigFileType` for this file.
 */
export function validateConfigFileContent(
  { type, slug = 'unknown', displayFile }: ConfigFileDetection,
  text: string,
): ValidationResult {
  return CHECKS[type](text, slug, displayFile);
}

/** Returns an empty string for a file outside the folder. */
function pathBelow(root: string, filePath: string): string {
  const folder = normalizePath(root).replace(/\/?$/, '/');
  const path = normalizePath(filePath);
  return path.startsWith(folder) ? path.slice(folder.length) : '';
}
