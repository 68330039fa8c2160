export { expandPath, isEntryName, normalizePath, shortenHomePaths, toPortablePath } from './paths.ts';
export { getContentType, matchesPath, type ContentType } from './content-type.ts';
export { followLinks } from './links.ts';
export { PathProcessor, paths } from './path-processor.ts';
export {
  atomicWriteFile,
  atomicWriteFileSync,
  keepDamagedFile,
  readJsonFileSync,
  safeJsonParse,
  stripBom,
  writeJsonFileSync,
  type WriteOptions,
} from './files.ts';
export { cutText } from './cut-text.ts';
export {
  asLogText,
  createLogger,
  enableDebug,
  isDebugEnabled,
  redirectLog,
  type LogLevel,
  type LogRecord,
  type ScopedLogger,
} from './debug.ts';
export { escapeRegex } from './escape-regex.ts';
export { whileLocked } from './lock.ts';
export { perf, type PerfMetric, type PerfSpan, type PerfStats } from './perf.ts';
export { endProcessesWith, findProcessesWith, isProcessRunning, type RunningProcess } from './processes.ts';
export { readBody } from './read-body.ts';
export { readLines } from './read-lines.ts';
export { createRedactor, withoutSecrets } from './secrets.ts';
export { firstFreeName, toFreeId, toSlug } from './slugs.ts';
export { ensureFolder, ensureFolders, isFolder, listFolders, tryListFolders } from './folders.ts';
export { findToolSource, toApiToolName, toServerName, withServerNames } from './tool-names.ts';
export { watchFolders } from './watch-folders.ts';
