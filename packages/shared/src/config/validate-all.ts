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

/** Checks the application's own files; with a workspace's folder, also its sources, and its other files. */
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

/** A configuration file that an agent must not damage. */
export interface ConfigFileDetection {
  type: 'source' | 'skill' | 'statuses' | 'labels' | 'views' | 'hooks' | 'permissions' | 'tool-icons';
  /** Of the source or skill that the file belongs to. */
  slug?: string;
  /** The path below the workspace's folder or the configuration folder. */
  displayFile: string;
}

type FileForm = [path: RegExp, type: ConfigFileDetection['type']];

const WORKSPACE_FILES: FileForm[] = [
  [/^sources\/([^/]+)\/config\.json$/, 'source'],
  [/^skills\/([^/]+)\/SKILL\.md$/, 'skill'],
  [/^statuses\/config\.json$/, 'statuses'],
  [/^labels\/config\.json$/, 'labels'],
  [/^views\.json$/, 'views'],
  [/^hooks\.json$/, 'hooks'],
  [/^(?:sources\/([^/]+)\/)?permissions\.json$/, 'permissions'],
];

const APP_FILES: FileForm[] = [[/^tool-icons\/tool-icons\.json$/, 'tool-icons']];

export function detectConfigFileType(filePath: string, workspaceRoot: string): ConfigFileDetection | null {
  return detectFile(filePath, workspaceRoot, WORKSPACE_FILES);
}

export function detectAppConfigFileType(filePath: string): ConfigFileDetection | null {
  return detectFile(filePath, CONFIG_DIR, APP_FILES);
}

/** Checks the text that such a file is about to hold. */
export function validateConfigFileContent(
  { type, slug = 'unknown', displayFile }: ConfigFileDetection,
  text: string,
): ValidationResult {
  switch (type) {
    case 'source':
      return validateSourceConfigContent(text, slug);
    case 'skill':
      return validateSkillContent(text, slug);
    case 'statuses':
      return validateStatusesContent(text);
    case 'labels':
      return validateLabelsContent(text);
    case 'views':
      return validateViewsContent(text);
    case 'hooks':
      return validateHooksContent(text);
    case 'permissions':
      return validatePermissionsContent(text, displayFile);
    case 'tool-icons':
      return validateToolIconsContent(text);
  }
}

function detectFile(filePath: string, root: string, forms: FileForm[]): ConfigFileDetection | null {
  const folder = normalizePath(root).replace(/\/?$/, '/');
  const path = normalizePath(filePath);
  if (!path.startsWith(folder)) return null;
  const displayFile = path.slice(folder.length);
  for (const [form, type] of forms) {
    const match = form.exec(displayFile);
    if (match) return { type, slug: match[1], displayFile };
  }
  return null;
}
