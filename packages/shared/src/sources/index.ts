export * from './create.ts';
export * from './guide.ts';
export * from './icon.ts';
export * from './layout.ts';
export {
  ApiSourceConfigSchema,
  FolderSourceConfigSchema,
  LocalSourceConfigSchema,
  McpSourceConfigSchema,
  SourceCardDefinitionSchema,
  SourceTypeSchema,
} from './schema.ts';
export * from './sign-in.ts';
export {
  deleteSource,
  findUnusableSource,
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
export * from './validators.ts';
