export { findCoverage, judgeInAskMode } from './ask-mode.ts';
export * from './explore-mode.ts';
export { findGuardedCall, judgeGuardedCall, leaveOutProjectKeys } from './guarded-calls.ts';
export { DISALLOWED_TOOLS } from './harmless-tools.ts';
export * from './mcp-tools.ts';
export {
  parseMcpName,
  toolHintsSchema,
  toToolCall,
  type SessionContext,
  type ToolHints,
  type ToolPermissionResult,
} from './tool-call.ts';
