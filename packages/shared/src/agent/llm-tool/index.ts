export type { LlmCallResult } from '../backend/types.ts';
export { callLlm, EMPTY_ANSWER, type LlmRoute } from './call-llm.ts';
export { callLlmInput, checkOptions, type CallLlmInput } from './input.ts';
export { callLlmForSession } from './session-route.ts';
