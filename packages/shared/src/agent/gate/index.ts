export { askAbout, judgeInAskMode } from './ask-mode.ts';
export * from './explore-mode.ts';
export { judgeGuardedCall, leaveOutProjectKeys } from './guarded-calls.ts';
export { changesPrompts, DISALLOWED_TOOLS } from './harmless-tools.ts';
export * from './mcp-tools.ts';
export { DENIED, isRefusal } from './refusals.ts';
export {
  parseMcpName,
  toolHintsSchema,
  toToolCall,
  type Question,
  type SessionContext,
  type ToolCall,
  type ToolHints,
  type ToolPermissionResult,
} from './tool-call.ts';
