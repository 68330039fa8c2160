export { CONFIG_DIR } from '../directories/index.ts';
export * from './config-dir.ts';
export * from './connection-rules.ts';
export * from './connections.ts';
export * from './drafts.ts';
export * from './first-run.ts';
export * from './migrations.ts';
export * from './models.ts';
export * from './preferences.ts';
export { findProvider, PROVIDERS } from './providers.ts';
export * from './settings.ts';
export { getConfigPath, loadStoredConfig, loadUndamagedConfig, saveConfig, settingSchemas } from './stored-config.ts';
export { isValidThemeFile, validateThemeContent } from './theme-files.ts';
export * from './theme.ts';
export * from './themes.ts';
export * from './validate-all.ts';
export * from './validate-config.ts';
export type * from './watcher-callbacks.ts';
export * from './watcher.ts';
export {
  clearWorkspaceConversation,
  clearWorkspacePlan,
  getWorkspaceDataPath,
  loadWorkspaceConversation,
  loadWorkspacePlan,
  saveWorkspaceConversation,
  saveWorkspacePlan,
} from './workspace-data.ts';
export * from './workspace-defaults.ts';
export * from './workspace-list.ts';
