export { permissionsConfigCache, type PermissionsContext } from './cache.ts';
export { ensureDefaultPermissions } from './installation.ts';
export { isApiEndpointAllowed, SAFE_MODE_CONFIG, type MergedPermissionsConfig } from './merged-rules.ts';
export {
  getAppPermissionsDir,
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
  readPermissionsFile,
} from './rules-file.ts';
export {
  validateAllPermissions,
  validateDefaultPermissions,
  validatePermissionsContent,
  validatePermissionsFile,
  validateSourcePermissions,
  validateWorkspacePermissions,
} from './validation.ts';
