import { join } from 'node:path';
import { bundledTextsDir, copyBundledTexts, readBundledTexts } from '../directories/bundled-files.ts';
import { ensureLegacyConfigDir, LEGACY_CONFIG_DIR } from '../directories/index.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('docs');

// The guides that agents read before they edit the application's files.

export const DOCS_DIR = join(LEGACY_CONFIG_DIR, 'docs');

/** The path of the folder in prompts. The file tools of agents expand the "~". */
export const APP_ROOT = '~/.zorva-agent';

const doc = (name: string) => `${APP_ROOT}/docs/${name}.md`;

export const DOC_REFS = {
  appRoot: APP_ROOT,
  sources: doc('sources'),
  permissions: doc('permissions'),
  skills: doc('skills'),
  themes: doc('themes'),
  statuses: doc('statuses'),
  labels: doc('labels'),
  toolIcons: doc('tool-icons'),
  hooks: doc('hooks'),
  mermaid: doc('mermaid'),
  dataTables: doc('data-tables'),
  htmlPreview: doc('html-preview'),
  pdfPreview: doc('pdf-preview'),
  llmTool: doc('llm-tool'),
  docsDir: `${APP_ROOT}/docs/`,
} as const;

let isInitialized = false;
let bundledDocs: Map<string, string> | undefined;

/** Copies the current version's guides over the old ones. Only the first call in a process has an effect. */
export function initializeDocs(): void {
  if (isInitialized) return;
  isInitialized = true;
  ensureLegacyConfigDir();
  copyBundledTexts(getBundledDocs(), DOCS_DIR);
  log.debug(`Synced ${getBundledDocs().size} docs`);
}

/** Returns the built-in guides by file name. */
export function getBundledDocs(): Map<string, string> {
  bundledDocs ??= loadBundledDocs();
  return bundledDocs;
}

export function loadBundledDocs(): Map<string, string> {
  return readBundledTexts('docs');
}

export function getAssetsDir(): string {
  return bundledTextsDir('docs');
}
