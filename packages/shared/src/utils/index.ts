export { expandPath, isEntryName, normalizePath, shortenHomePaths, toPortablePath } from './paths.ts';
export * from './content-type.ts';
export * from './join-running.ts';
export * from './links.ts';
export { PathProcessor, paths } from './path-processor.ts';
export * from './files.ts';
export * from './cut-text.ts';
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
export * from './escape-regex.ts';
export * from './git.ts';
export * from './hosts.ts';
export * from './lock.ts';
export * from './merge-texts.ts';
export { perf, type PerfMetric, type PerfSpan, type PerfStats } from './perf.ts';
export * from './processes.ts';
export * from './read-body.ts';
export * from './read-lines.ts';
export * from './secrets.ts';
export * from './short-hash.ts';
export * from './slugs.ts';
export * from './folders.ts';
export * from './to-json.ts';
export * from './tool-names.ts';
export * from './watch-folders.ts';
