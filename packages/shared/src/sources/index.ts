export { createSource, generateSourceSlug, type CreateSourceInput } from './create.ts';
export { loadSourceGuide, parseGuideMarkdown, saveSourceGuide } from './guide.ts';
export { downloadSourceIcon, findSourceIcon, sourceNeedsIconDownload } from './icon.ts';
export { ensureSourcesDir, getSourcePath } from './layout.ts';
export {
  ApiSourceConfigSchema,
  FolderSourceConfigSchema,
  LocalSourceConfigSchema,
  McpSourceConfigSchema,
  SourceCardDefinitionSchema,
  SourceTypeSchema,
} from './schema.ts';
export { isOAuthSource, signInOf, type SourceSignIn } from './sign-in.ts';
export {
  deleteSource,
  getEnabledSources,
  getSourcesBySlugs,
  isSourceUsable,
  loadAllSources,
  loadConfigByTool,
  loadSource,
  loadSourceConfig,
  loadWorkspaceSources,
  markSourceAuthenticated,
  saveSourceConfig,
  sourceExists,
} from './storage.ts';
export { validateAllSources, validateSource, validateSourceConfig, validateSourceConfigContent } from './validators.ts';
