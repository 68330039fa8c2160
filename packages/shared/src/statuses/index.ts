export {
  downloadStatusIcon,
  ensureDefaultIconFiles,
  findStatusIcon,
  STATUS_ICONS_DIR,
  statusNeedsIconDownload,
} from './icons.ts';
export * from './operations.ts';
export {
  getDefaultStatusConfig,
  getStatus,
  getStatusCategory,
  isValidStatusId,
  listStatuses,
  loadStatusConfig,
  saveStatusConfig,
  STATUS_CONFIG_FILE,
  validateSessionStatus,
  type WorkspaceStatusConfig,
} from './storage.ts';
export * from './validate.ts';
