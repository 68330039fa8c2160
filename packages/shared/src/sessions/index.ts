export * from './ids.ts';
export * from './copied-sessions.ts';
export {
  ensureAttachmentsDir,
  ensureSessionDir,
  ensureSessionsDir,
  getInstanceId,
  getSessionAttachmentsPath,
  getSessionDataPath,
  getSessionDownloadsPath,
  getSessionFilePath,
  getSessionPath,
  getSessionPlansPath,
} from './folders.ts';
export {
  createSessionHeader,
  extractPreview,
  noTokensUsed,
  pickSessionFields,
  SESSION_PERSISTENT_FIELDS,
  type StoredHeader,
  withoutTags,
} from './header.ts';
export { getKnownFile, isWrittenByOthers, readStamp, rememberFile } from './known-files.ts';
export {
  expandSessionPath,
  findSessionHeader,
  formatSessionFile,
  isFileIncomplete,
  loadSession,
  makeSessionPathPortable,
  readLongSessionHeader,
  readSessionHeader,
  readSessionJsonl,
  SESSION_PATH_TOKEN,
} from './session-file.ts';
export * from './pending-plan.ts';
export * from './persistence-queue.ts';
export * from './session-list.ts';
export * from './standalone/index.ts';
export { getSessionFamily, sortSiblings } from './sub-sessions.ts';
export { alignTimes, joinMessages } from './versions.ts';
