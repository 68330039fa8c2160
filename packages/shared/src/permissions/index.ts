export * from './cache.ts';
export * from './installation.ts';
export { isApiEndpointAllowed, SAFE_MODE_CONFIG, type MergedPermissionsConfig } from './merged-rules.ts';
export {
  getAppPermissionsDir,
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
  readPermissionsFile,
} from './rules-file.ts';
export * from './validation.ts';
