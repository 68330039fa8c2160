export type { AgentEvent, ContextUsage, TurnUsage, AbortReason } from './types/agent-events.ts';
export type {
  AgentDefinition,
  AgentSchedule,
  HeartbeatConfig,
  AgentSummary,
  CreateAgentOptions,
  UpdateAgentOptions,
} from './types/agents.ts';
export type { AttachmentType, FileAttachment, StoredAttachment } from './types/attachments.ts';
export type {
  AuthRequest,
  CredentialAuthRequest,
  CredentialInputMode,
  CredentialLabels,
  CredentialRequest,
} from './types/auth-requests.ts';
export type { AuthState, AuthType, SetupNeeds } from './types/auth-state.ts';
export type { StoredConfig } from './types/config.ts';
export type {
  CredentialType,
  CredentialId,
  StoredCredential,
  CredentialHealthStatus,
  CredentialHealthIssue,
  CredentialHealthIssueType,
} from './types/credentials.ts';
export type { EntityColor, SystemColor, SystemColorName, CustomColor } from './types/entity-colors.ts';
export type { TypedError, ErrorCode, ErrorAction } from './types/errors.ts';
export type { Objective, ObjectiveStatus, KeyResult, CheckIn } from './types/goals.ts';
export type { LabelConfig, LabelValueType, AutoLabelRule, CreateLabelInput } from './types/labels.ts';
export type {
  AgentProvider,
  LlmProviderType,
  LlmAuthType,
  ModelDefinition,
  LlmConnection,
  ConnectionModel,
  LlmConnectionWithStatus,
} from './types/llm-connections.ts';
export type { MessageRole, Message, StoredMessage, ContentBadge } from './types/messages.ts';
export type { PendingPrompt } from './types/pending-prompts.ts';
export type {
  PermissionMode,
  BasePermissionRequest,
  PermissionsConfigFile,
  PermissionPattern,
  ApiEndpointRule,
} from './types/permissions.ts';
export type { UserPreferences, DiffViewerSettings } from './types/preferences.ts';
export type {
  SessionPersistentFields,
  PendingPlanExecution,
  StoredSession,
  SessionHeader,
  LastMessageRole,
  SessionFamily,
  SessionMetadata,
  TokenUsage,
} from './types/sessions.ts';
export type { SendMessageKey, Settings } from './types/settings.ts';
export type { SkillMetadata, LoadedSkill, SkillOrigin } from './types/skills.ts';
export type {
  FolderSourceConfig,
  SourceConnectionStatus,
  McpSourceConfig,
  McpAuthType,
  ApiSourceConfig,
  ApiTestEndpoint,
  GoogleService,
  SlackService,
  MicrosoftService,
  LocalSourceConfig,
  SourceCardDefinition,
  SourceCardHandler,
  LoadedSource,
  SourceGuide,
  McpServerConfig,
} from './types/sources.ts';
export type { StatusConfig } from './types/statuses.ts';
export type { ThemeColors, ThemeOverrides, ThemeFile, ShikiThemeConfig, PresetTheme } from './types/themes.ts';
export type { ThinkingLevel } from './types/thinking.ts';
export type { ToolDisplayMeta } from './types/tool-display.ts';
export type { ViewConfig } from './types/views.ts';
export type { Workspace, WorkspaceConfig, WorkspaceDefaults } from './types/workspaces.ts';
export { PERMISSION_MODE_ORDER } from './types/permissions.ts';
export { SETTING_DEFAULTS, SETTINGS } from './types/settings.ts';
export { THINKING_LEVEL_ORDER } from './types/thinking.ts';
export { generateMessageId } from './message-id.ts';
