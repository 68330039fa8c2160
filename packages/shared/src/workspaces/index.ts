export {
  discoverWorkspacesInDefaultLocation,
  ensureDefaultWorkspacesDir,
  generateSlug,
  generateUniqueWorkspacePath,
  getDefaultWorkspacesDir,
  getWorkspacePath,
  getWorkspaceSessionsPath,
  getWorkspaceSkillsPath,
  getWorkspaceSourcesPath,
  isValidWorkspace,
} from './layout.ts';
export { ensurePluginManifest, extractWorkspaceSlug, readPluginName } from './plugin-manifest.ts';
export {
  getWorkspaceColorTheme,
  isLocalMcpEnabled,
  loadWorkspaceConfig,
  renameWorkspaceFolder,
  saveWorkspaceConfig,
  setWorkspaceColorTheme,
} from './workspace-config.ts';
export {
  createWorkspaceAtPath,
  deleteWorkspaceFolder,
  getWorkspaceSummary,
  loadWorkspace,
  type LoadedWorkspace,
  type WorkspaceSummary,
} from './workspace-folder.ts';
