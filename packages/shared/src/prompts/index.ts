export { getDateTimeContext, getWorkingDirectoryContext } from './message-context.ts';
export { getMiniAgentSystemPrompt } from './mini-prompt.ts';
export { asAttribute, asFact, asQuotation } from './outside-text.ts';
export { findAllProjectContextFiles } from './project-context.ts';
export { buildRecoveryContext, type RecoveryMessage } from './recovery.ts';
export { getSystemPrompt, type SystemPromptParts } from './system-prompt.ts';
export { buildRegenerateTitlePrompt, buildTitlePrompt, validateTitle } from './titles.ts';
