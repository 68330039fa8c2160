export {
  generateDatePrefix,
  generateHumanSlug,
  generateSessionId,
  generateUniqueSessionId,
  getExistingSessionIds,
  sanitizeSessionId,
  SESSION_ID_PATTERN,
  validateSessionId,
} from './ids.ts';
export {
  ensureAttachmentsDir,
  ensureSessionDir,
  ensureSessionsDir,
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
  pickSessionFields,
  SESSION_PERSISTENT_FIELDS,
  type StoredHeader,
  withoutTags,
} from './header.ts';
export {
  expandSessionPath,
  loadSession,
  makeSessionPathPortable,
  readLongSessionHeader,
  readSessionHeader,
  readSessionJsonl,
  SESSION_PATH_TOKEN,
} from './session-file.ts';
export {
  loadNewestSession,
  saveSession,
  SessionPersistenceQueue,
  sessionPersistenceQueue,
  updateStoredSession,
} from './persistence-queue.ts';
export {
  canUpdateSdkCwd,
  clearPendingPlanExecution,
  clearSessionMessages,
  createSession,
  deleteSession,
  getOrCreateSessionById,
  getPendingPlanExecution,
  markCompactionComplete,
  noTokensUsed,
  setPendingPlanExecution,
  updateSessionMetadata,
  type NewSessionFields,
  type SessionMetadataUpdate,
} from './storage.ts';
export {
  deleteOldArchivedSessions,
  getOrCreateLatestSession,
  listActiveSessions,
  listArchivedSessions,
  listCompletedSessions,
  listFlaggedSessions,
  listInboxSessions,
  listSessions,
} from './session-list.ts';
export {
  getChildSessions,
  getParentSession,
  getSessionFamily,
  getSiblingsSessions,
  hasChildren,
  sortSiblings,
  unarchiveSessionCascade,
} from './sub-sessions.ts';
export {
  deletePlanFile,
  formatPlanAsMarkdown,
  generatePlanFileName,
  getMostRecentPlanFile,
  listPlanFiles,
  loadPlanFromFile,
  loadPlanFromPath,
  parsePlanFromMarkdown,
  savePlanToFile,
  type PlanFileInfo,
  type PlanRecord,
} from './plans.ts';
