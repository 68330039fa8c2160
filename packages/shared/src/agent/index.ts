export { BaseAgent, type AgentBackend } from './base-agent.ts';
export * from './backend/factory.ts';
export type {
  AgentEventStream,
  BackendAuthType,
  BackendConfig,
  ChatOptions,
  LlmQuery,
  SentAttachment,
  SessionToolCallbacks,
  ToolServer,
} from './backend/types.ts';
export { setInterceptorPath } from './core/claude-options.ts';
export { isReadOnlyMcpTool, parseMcpName } from './gate/index.ts';
export { getPermissionMode, setPermissionMode } from './mode-manager.ts';
