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
export * from './plugin-manifest.ts';
export * from './private-files.ts';
export * from './workspace-config.ts';
export * from './workspace-folder.ts';
