export * from './base-agent.ts';
export * from './factory.ts';
export type {
  AgentEventStream,
  BackendAuthType,
  BackendConfig,
  ChatOptions,
  LlmQuery,
  SentAttachment,
  SessionScopedToolCallbacks,
  ToolServer,
  TurnRequest,
} from './backend/types.ts';
export { PathProcessor } from '../utils/index.ts';
export * from './standalone/index.ts';
export { setProviderPatience } from './core/provider-patience.ts';
export { CredentialsMissingError, findConnectionAccess, NO_KEY } from './core/connection-access.ts';
export { findCodexAccess } from './codex/access.ts';
export { deleteStoredConversation } from './claude/stored-conversations.ts';
export { listCodexModels } from './codex/index.ts';
export { listCopilotModels } from './copilot/index.ts';
export { runtimeSignIns } from './runtime-sign-ins.ts';
export { removeAbandonedRuntimeFolders } from './kept-runtime/private-folders.ts';
export type { ListedModel } from './kept-runtime/types.ts';
export { setInterceptorPath } from './core/claude-options.ts';
export { isMcpToolAllowedInExploreMode, isReadOnlyMcpToolWithConfig, parseMcpName } from './gate/index.ts';
export { getPermissionMode, setPermissionMode } from './mode-manager.ts';
export * from './runtime-commands.ts';
