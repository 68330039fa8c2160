export type { LlmCallResult } from '../backend/types.ts';
export * from './call-llm.ts';
export { callLlmInput, checkOptions, type CallLlmInput } from './input.ts';
export * from './session-route.ts';
