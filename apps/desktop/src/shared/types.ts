// Exports everything that pages and the main process exchange. Pages load this module, so the modules whose values it
// exports must not use files, processes or the network.

export type {
  AuthRequest,
  AuthState,
  AuthType,
  BasePermissionRequest,
  ContentBadge,
  CredentialHealthIssue,
  CredentialHealthIssueType,
  CredentialHealthStatus,
  CredentialInputMode,
  CredentialRequest,
  FileAttachment,
  FolderSourceConfig,
  LlmAuthType,
  LlmConnection,
  LlmConnectionWithStatus,
  LlmProviderType,
  LoadedSkill,
  LoadedSource,
  Message,
  MessageRole,
  PermissionMode,
  SessionMetadata,
  SetupNeeds,
  SkillMetadata,
  SourceConnectionStatus,
  StoredAttachment,
  ThinkingLevel,
  TokenUsage,
  ToolDisplayMeta,
  TypedError,
  Workspace,
} from '@zorva-agent/core';
export { generateMessageId } from '@zorva-agent/core';
export { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
export { DEFAULT_THINKING_LEVEL, THINKING_LEVELS } from '@zorva-agent/shared/agent/thinking-levels';

export type { AppBridge } from './app-bridge.ts';
export * from './channels.ts';
export * from './navigation.ts';
export type * from './records.ts';
export type * from './session.ts';
export type * from './session-commands.ts';
export type * from './session-events.ts';
export * from './settings-pages.ts';
