import type {
  AgentDefinition,
  AgentProvider,
  AgentSummary,
  AuthState,
  CheckIn,
  CreateAgentOptions,
  CreateLabelInput,
  CredentialHealthStatus,
  FileAttachment,
  FolderSourceConfig,
  KeyResult,
  LabelConfig,
  LlmConnection,
  LlmConnectionWithStatus,
  LoadedSkill,
  LoadedSource,
  Objective,
  ObjectiveStatus,
  PendingPlanExecution,
  PermissionsConfigFile,
  PresetTheme,
  SetupNeeds,
  SignInWay,
  StatusConfig,
  StoredAttachment,
  ThemeOverrides,
  UpdateAgentOptions,
  ViewConfig,
  Workspace,
} from '@zorva-agent/core';
import type { IPC_CHANNELS } from './channels.ts';
import type {
  ClaudeOAuthResult,
  CredentialResponse,
  DraftAttachment,
  FileSearchResult,
  GitBashStatus,
  LlmConnectionSetup,
  McpToolsResult,
  IncompleteFile,
  McpValidationResult,
  NewKeyResult,
  NewObjective,
  OAuthResult,
  Outcome,
  PageFailure,
  Profile,
  SessionFile,
  SessionSearchResult,
  SkillFile,
  ThemePreferences,
  ToolIconMapping,
  UpdateInfo,
  WorkspaceSettings,
} from './records.ts';
import type { SendMessageOptions, SessionCommand, SessionCommandAnswer } from './session-commands.ts';
import type { CreateSessionOptions, Session } from './session.ts';
import type { SettingRequests } from './setting-requests.ts';

/**
 * All requests that a page can send to the main process, with the arguments and the answer of each channel. The members
 * of `appBridge` and the handlers in the main process get their types from here.
 */
export interface Requests extends SettingRequests {
  [IPC_CHANNELS.GET_SESSIONS](): Session[];
  [IPC_CHANNELS.CREATE_SESSION](workspaceId: string, options?: CreateSessionOptions): Session;
  [IPC_CHANNELS.CREATE_SUB_SESSION](
    workspaceId: string,
    parentSessionId: string,
    options?: CreateSessionOptions,
  ): Session;
  [IPC_CHANNELS.DELETE_SESSION](sessionId: string): void;
  [IPC_CHANNELS.GET_SESSION_MESSAGES](sessionId: string): Session | null;
  /** Resolves when the main process has accepted the message. The agent's answer arrives later, as session events. */
  [IPC_CHANNELS.SEND_MESSAGE](
    sessionId: string,
    message: string,
    attachments?: FileAttachment[],
    storedAttachments?: StoredAttachment[],
    options?: SendMessageOptions,
  ): { started: true };
  [IPC_CHANNELS.CANCEL_PROCESSING](sessionId: string, silent?: boolean): void;
  [IPC_CHANNELS.KILL_SHELL](sessionId: string, shellId: string): Outcome;
  [IPC_CHANNELS.RESPOND_TO_PERMISSION](
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
  ): boolean;
  [IPC_CHANNELS.RESPOND_TO_CREDENTIAL](sessionId: string, requestId: string, response: CredentialResponse): boolean;
  [IPC_CHANNELS.SESSION_COMMAND](sessionId: string, command: SessionCommand): SessionCommandAnswer;
  [IPC_CHANNELS.GET_PENDING_PLAN_EXECUTION](sessionId: string): PendingPlanExecution | null;
  [IPC_CHANNELS.GET_SESSION_FILES](sessionId: string): SessionFile[];
  [IPC_CHANNELS.GET_SESSION_NOTES](sessionId: string): string;
  /**
   * Saves the notes. `read` is the text that the page had loaded before the user changed it. If others have changed the
   * notes since then, their changes are kept too.
   */
  [IPC_CHANNELS.SET_SESSION_NOTES](sessionId: string, content: string, read: string): void;
  [IPC_CHANNELS.WATCH_SESSION_FILES](sessionId: string): void;
  [IPC_CHANNELS.UNWATCH_SESSION_FILES](): void;
  [IPC_CHANNELS.SEARCH_SESSIONS](workspaceId: string, query: string, searchId?: string): SessionSearchResult[];
  [IPC_CHANNELS.GET_TASK_OUTPUT](taskId: string): string | null;
  [IPC_CHANNELS.SESSION_GET_MODEL](sessionId: string, workspaceId: string): string | null;
  /**
   * Reports that the user is typing a message. Repeated every few seconds, until the text is sent or deleted or the user
   * leaves the session.
   */
  [IPC_CHANNELS.SESSION_SET_TYPING](sessionId: string, isTyping: boolean): void;
  [IPC_CHANNELS.SESSION_SET_MODEL](
    sessionId: string,
    workspaceId: string,
    model: string | null,
    connection?: string,
  ): void;

  [IPC_CHANNELS.GET_WORKSPACES](): Workspace[];
  /**
   * Makes the folder a workspace. If `name` is absent, a folder that is already a workspace keeps its name, and a new
   * workspace gets the name of the folder.
   */
  [IPC_CHANNELS.CREATE_WORKSPACE](folderPath: string, name?: string): Workspace;
  /**
   * Returns the path that a workspace with the folder name `slug` would have, and whether it already exists. The
   * workspace would be in `parent`, or else in the default folder for workspaces.
   */
  [IPC_CHANNELS.CHECK_WORKSPACE_SLUG](slug: string, parent?: string): { exists: boolean; path: string };
  /** Whether the folder contains any file of a workspace. Such files decide what agents do and which programs start. */
  [IPC_CHANNELS.HAS_WORKSPACE_FILES](folderPath: string): boolean;
  [IPC_CHANNELS.GET_INCOMPLETE_FILES](workspaceId: string): IncompleteFile[];
  /**
   * Removes a workspace without a folder from the list, with its sign-ins and agents. Fails if the folder has returned.
   * Each window of the workspace then shows another one.
   */
  [IPC_CHANNELS.REMOVE_MISSING_WORKSPACE](workspaceId: string): void;

  [IPC_CHANNELS.GET_WINDOW_WORKSPACE](): string | null;
  [IPC_CHANNELS.GET_WINDOW_MODE](): string | null;
  [IPC_CHANNELS.OPEN_WORKSPACE](workspaceId: string): void;
  [IPC_CHANNELS.OPEN_SESSION_IN_NEW_WINDOW](workspaceId: string, sessionId: string): void;
  [IPC_CHANNELS.SWITCH_WORKSPACE](workspaceId: string): void;
  [IPC_CHANNELS.CLOSE_WINDOW](): void;
  [IPC_CHANNELS.WINDOW_CONFIRM_CLOSE](): void;
  /** Sent by a page that has closed a dialog instead of the window. The window then stays open. */
  [IPC_CHANNELS.WINDOW_CANCEL_CLOSE](): void;
  [IPC_CHANNELS.WINDOW_SET_TRAFFIC_LIGHTS](visible: boolean): void;
  [IPC_CHANNELS.WINDOW_GET_FOCUS_STATE](): boolean;

  [IPC_CHANNELS.READ_FILE](path: string): string;
  [IPC_CHANNELS.READ_FILE_DATA_URL](path: string): string;
  [IPC_CHANNELS.READ_FILE_BINARY](path: string): Uint8Array;
  [IPC_CHANNELS.OPEN_FILE_DIALOG](): string[];
  [IPC_CHANNELS.READ_FILE_ATTACHMENT](path: string): FileAttachment | null;
  [IPC_CHANNELS.STORE_ATTACHMENT](sessionId: string, attachment: FileAttachment): StoredAttachment;
  [IPC_CHANNELS.GENERATE_THUMBNAIL](base64: string, mimeType: string): string | null;
  [IPC_CHANNELS.FS_SEARCH](basePath: string, query: string): FileSearchResult[];
  [IPC_CHANNELS.OPEN_FOLDER_DIALOG](): string | null;

  /** Writes to the log of the main process. The page does not wait for an answer. */
  [IPC_CHANNELS.DEBUG_LOG](...values: unknown[]): void;

  /** Returns true if the system uses dark colours. */
  [IPC_CHANNELS.GET_SYSTEM_THEME](): boolean;
  [IPC_CHANNELS.THEME_GET_APP](): ThemeOverrides | null;
  [IPC_CHANNELS.THEME_GET_PRESETS](): PresetTheme[];
  [IPC_CHANNELS.THEME_LOAD_PRESET](themeId: string): PresetTheme | null;
  [IPC_CHANNELS.THEME_BROADCAST_PREFERENCES](preferences: ThemePreferences): void;
  [IPC_CHANNELS.THEME_GET_WORKSPACE_COLOR_THEME](workspaceId: string): string | null;
  [IPC_CHANNELS.THEME_SET_WORKSPACE_COLOR_THEME](workspaceId: string, themeId: string | null): void;
  /**
   * Returns the theme of each workspace, by workspace id. The value is undefined for a workspace without a theme of its
   * own.
   */
  [IPC_CHANNELS.THEME_GET_ALL_WORKSPACE_THEMES](): Record<string, string | undefined>;
  [IPC_CHANNELS.THEME_BROADCAST_WORKSPACE_THEME](workspaceId: string, themeId: string | null): void;

  [IPC_CHANNELS.GET_HOME_DIR](): string;
  /** Returns an empty string if no documentation site is configured. */
  [IPC_CHANNELS.GET_DOCS_URL](): string;
  /** Returns false if no service for shared sessions is configured. */
  [IPC_CHANNELS.CAN_SHARE](): boolean;
  /** Returns true if the server has received the report. */
  [IPC_CHANNELS.REPORT_PAGE_FAILURE](failure: PageFailure): boolean;
  [IPC_CHANNELS.IS_DEBUG_MODE](): boolean;

  [IPC_CHANNELS.UPDATE_CHECK](): UpdateInfo;
  [IPC_CHANNELS.UPDATE_GET_INFO](): UpdateInfo;
  [IPC_CHANNELS.UPDATE_INSTALL](): void;
  [IPC_CHANNELS.UPDATE_DISMISS](version: string): void;
  [IPC_CHANNELS.UPDATE_GET_DISMISSED](): string | null;
  [IPC_CHANNELS.GET_RELEASE_NOTES](): string;
  [IPC_CHANNELS.GET_LATEST_RELEASE_VERSION](): string | undefined;

  [IPC_CHANNELS.OPEN_URL](url: string): void;
  [IPC_CHANNELS.OPEN_FILE](path: string): void;
  [IPC_CHANNELS.SHOW_IN_FOLDER](path: string): void;

  [IPC_CHANNELS.MENU_NEW_WINDOW](): void;
  [IPC_CHANNELS.MENU_QUIT](): void;
  [IPC_CHANNELS.MENU_MINIMIZE](): void;
  [IPC_CHANNELS.MENU_MAXIMIZE](): void;
  [IPC_CHANNELS.MENU_ZOOM_IN](): void;
  [IPC_CHANNELS.MENU_ZOOM_OUT](): void;
  [IPC_CHANNELS.MENU_ZOOM_RESET](): void;
  [IPC_CHANNELS.MENU_TOGGLE_DEVTOOLS](): void;
  [IPC_CHANNELS.MENU_UNDO](): void;
  [IPC_CHANNELS.MENU_REDO](): void;
  [IPC_CHANNELS.MENU_CUT](): void;
  [IPC_CHANNELS.MENU_COPY](): void;
  [IPC_CHANNELS.MENU_PASTE](): void;
  [IPC_CHANNELS.MENU_SELECT_ALL](): void;

  [IPC_CHANNELS.LOGOUT](): void;
  /** Returns true if the user has agreed. */
  [IPC_CHANNELS.SHOW_LOGOUT_CONFIRMATION](): boolean;
  [IPC_CHANNELS.SHOW_DELETE_SESSION_CONFIRMATION](name: string): boolean;
  [IPC_CHANNELS.CREDENTIAL_HEALTH_CHECK](): CredentialHealthStatus;

  [IPC_CHANNELS.ONBOARDING_GET_AUTH_STATE](): { authState: AuthState; setupNeeds: SetupNeeds };
  [IPC_CHANNELS.ONBOARDING_GET_SIGN_IN_WAYS](): Record<AgentProvider, SignInWay>;
  [IPC_CHANNELS.ONBOARDING_VALIDATE_MCP](mcpUrl: string, accessToken?: string): McpValidationResult;
  [IPC_CHANNELS.ONBOARDING_START_MCP_OAUTH](mcpUrl: string): OAuthResult;
  [IPC_CHANNELS.ONBOARDING_START_CLAUDE_OAUTH](): Outcome<{ authUrl: string }>;
  [IPC_CHANNELS.ONBOARDING_EXCHANGE_CLAUDE_CODE](code: string, connectionSlug: string): ClaudeOAuthResult;
  [IPC_CHANNELS.ONBOARDING_HAS_CLAUDE_OAUTH_STATE](): boolean;
  [IPC_CHANNELS.ONBOARDING_CLEAR_CLAUDE_OAUTH_STATE](): Outcome;

  [IPC_CHANNELS.LLM_CONNECTION_LIST](): LlmConnection[];
  [IPC_CHANNELS.LLM_CONNECTION_LIST_WITH_STATUS](): LlmConnectionWithStatus[];
  [IPC_CHANNELS.LLM_CONNECTION_GET](slug: string): LlmConnection | null;
  [IPC_CHANNELS.LLM_CONNECTION_SAVE](connection: LlmConnection): Outcome;
  [IPC_CHANNELS.LLM_CONNECTION_DELETE](slug: string): Outcome;
  [IPC_CHANNELS.LLM_CONNECTION_TEST](slug: string): Outcome;
  [IPC_CHANNELS.LLM_CONNECTION_SET_DEFAULT](slug: string): Outcome;
  /** Sets the default connection of a workspace. With null, the workspace uses the application's default connection. */
  [IPC_CHANNELS.LLM_CONNECTION_SET_WORKSPACE_DEFAULT](workspaceId: string, slug: string | null): Outcome;
  [IPC_CHANNELS.LLM_CONNECTION_REFRESH_MODELS](slug: string): Outcome;
  [IPC_CHANNELS.SETUP_LLM_CONNECTION](setup: LlmConnectionSetup): Outcome;
  [IPC_CHANNELS.SETTINGS_TEST_API_CONNECTION](
    apiKey: string,
    baseUrl?: string,
    models?: string[],
  ): Outcome<{ modelCount?: number }>;
  [IPC_CHANNELS.SETTINGS_TEST_OPENAI_CONNECTION](apiKey: string, baseUrl?: string, models?: string[]): Outcome;

  /** Resolves when the user has finished the sign-in in the browser, or when it has failed. */
  [IPC_CHANNELS.CHATGPT_START_OAUTH](connectionSlug: string): Outcome;
  [IPC_CHANNELS.CHATGPT_CANCEL_OAUTH](): Outcome;
  [IPC_CHANNELS.CHATGPT_GET_AUTH_STATUS](connectionSlug: string): {
    authenticated: boolean;
    expiresAt?: number;
    hasRefreshToken?: boolean;
  };
  [IPC_CHANNELS.CHATGPT_LOGOUT](connectionSlug: string): Outcome;
  /** Resolves when the sign-in has ended. Before that, an event brings the code that the page must show to the user. */
  [IPC_CHANNELS.COPILOT_START_OAUTH](connectionSlug: string): Outcome;
  [IPC_CHANNELS.COPILOT_CANCEL_OAUTH](): Outcome;
  [IPC_CHANNELS.COPILOT_GET_AUTH_STATUS](connectionSlug: string): { authenticated: boolean };
  [IPC_CHANNELS.COPILOT_LOGOUT](connectionSlug: string): Outcome;

  [IPC_CHANNELS.PREFERENCES_READ](): { content: string; exists: boolean; path: string };
  [IPC_CHANNELS.PREFERENCES_WRITE](content: string): Outcome;
  /**
   * Changes the given fields of the user's profile. A field with an empty text is removed. `readNotes` are the notes
   * that the page had loaded before the user changed them. If others have changed the notes since then, their changes
   * are kept too.
   */
  [IPC_CHANNELS.PREFERENCES_UPDATE_PROFILE](changes: Partial<Profile>, readNotes?: string): void;
  [IPC_CHANNELS.DRAFTS_GET](sessionId: string): string | null;
  [IPC_CHANNELS.DRAFTS_SET](sessionId: string, text: string): void;
  [IPC_CHANNELS.DRAFTS_DELETE](sessionId: string): void;
  /** Returns all stored drafts, by session id. */
  [IPC_CHANNELS.DRAFTS_GET_ALL](): Record<string, string>;
  [IPC_CHANNELS.DRAFTS_GET_ATTACHMENTS](sessionId: string): DraftAttachment[];
  /** Stores an attachment until it is removed from the draft, or until the message that contains it is accepted. */
  [IPC_CHANNELS.DRAFTS_ADD_ATTACHMENT](sessionId: string, attachment: DraftAttachment): void;
  [IPC_CHANNELS.DRAFTS_REMOVE_ATTACHMENT](sessionId: string, attachmentId: string): void;

  [IPC_CHANNELS.SOURCES_GET](workspaceId: string): LoadedSource[];
  [IPC_CHANNELS.SOURCES_CREATE](workspaceId: string, config: Partial<FolderSourceConfig>): FolderSourceConfig;
  [IPC_CHANNELS.SOURCES_DELETE](workspaceId: string, sourceSlug: string): void;
  [IPC_CHANNELS.SOURCES_START_OAUTH](workspaceId: string, sourceSlug: string): Outcome;
  [IPC_CHANNELS.SOURCES_SAVE_CREDENTIALS](workspaceId: string, sourceSlug: string, credential: string): void;
  /**
   * Returns null if the permissions file does not exist. Fails if the file is damaged. The same holds for
   * WORKSPACE_GET_PERMISSIONS.
   */
  [IPC_CHANNELS.SOURCES_GET_PERMISSIONS](workspaceId: string, sourceSlug: string): PermissionsConfigFile | null;
  [IPC_CHANNELS.SOURCES_GET_MCP_TOOLS](workspaceId: string, sourceSlug: string): McpToolsResult;
  [IPC_CHANNELS.WORKSPACE_GET_PERMISSIONS](workspaceId: string): PermissionsConfigFile | null;
  [IPC_CHANNELS.DEFAULT_PERMISSIONS_GET](): { config: PermissionsConfigFile | null; path: string; error?: string };

  /** Returns the text of an SVG image, and a data URL for any other image. Returns null if the file does not exist. */
  [IPC_CHANNELS.WORKSPACE_READ_IMAGE](workspaceId: string, relativePath: string): string | null;
  [IPC_CHANNELS.WORKSPACE_WRITE_IMAGE](
    workspaceId: string,
    relativePath: string,
    base64: string,
    mimeType: string,
  ): void;

  // The requests for agents and goals use the workspace of the window that sends them.
  [IPC_CHANNELS.AGENTS_LIST](workspaceId: string): AgentSummary[];
  [IPC_CHANNELS.AGENTS_GET](slug: string): AgentDefinition | null;
  [IPC_CHANNELS.AGENTS_CREATE](options: CreateAgentOptions): AgentDefinition;
  /**
   * Changes an agent. `read` contains the system prompt and the schedules that the page had loaded before the user
   * changed them. If others have changed them since then, their changes are kept too.
   */
  [IPC_CHANNELS.AGENTS_UPDATE](
    slug: string,
    updates: UpdateAgentOptions,
    read?: Pick<UpdateAgentOptions, 'systemPrompt' | 'schedules'>,
  ): AgentDefinition | null;
  [IPC_CHANNELS.AGENTS_DELETE](slug: string): boolean;
  [IPC_CHANNELS.GOALS_LIST](agentSlug: string): Objective[];
  [IPC_CHANNELS.GOALS_CREATE](agentSlug: string, options: NewObjective): Objective;
  [IPC_CHANNELS.GOALS_UPDATE_STATUS](agentSlug: string, objectiveId: string, status: ObjectiveStatus): Objective | null;
  [IPC_CHANNELS.GOALS_DELETE](agentSlug: string, objectiveId: string): boolean;
  [IPC_CHANNELS.GOALS_ADD_KR](agentSlug: string, objectiveId: string, options: NewKeyResult): KeyResult | null;
  [IPC_CHANNELS.GOALS_CHECK_IN](
    agentSlug: string,
    objectiveId: string,
    keyResultId: string,
    value: number,
    note?: string,
  ): CheckIn | null;

  [IPC_CHANNELS.SKILLS_GET](workspaceId: string, workingDirectory?: string): LoadedSkill[];
  [IPC_CHANNELS.SKILLS_GET_FILES](workspaceId: string, skillSlug: string): SkillFile[];
  [IPC_CHANNELS.SKILLS_DELETE](workspaceId: string, skillSlug: string): void;
  [IPC_CHANNELS.SKILLS_OPEN_EDITOR](workspaceId: string, skillSlug: string): void;
  [IPC_CHANNELS.SKILLS_OPEN_FINDER](workspaceId: string, skillSlug: string): void;

  [IPC_CHANNELS.STATUSES_LIST](workspaceId: string): StatusConfig[];
  [IPC_CHANNELS.STATUSES_REORDER](workspaceId: string, orderedIds: string[]): void;
  [IPC_CHANNELS.LABELS_LIST](workspaceId: string): LabelConfig[];
  [IPC_CHANNELS.LABELS_CREATE](workspaceId: string, input: CreateLabelInput): LabelConfig;
  /** Deletes a label. `stripped` is the number of sessions from which it was removed. */
  [IPC_CHANNELS.LABELS_DELETE](workspaceId: string, labelId: string): { stripped: number };
  [IPC_CHANNELS.VIEWS_LIST](workspaceId: string): ViewConfig[];
  [IPC_CHANNELS.VIEWS_SAVE](workspaceId: string, views: ViewConfig[]): void;

  [IPC_CHANNELS.WORKSPACE_SETTINGS_GET](workspaceId: string): WorkspaceSettings | null;
  /** Changes a setting of a workspace. If the value is absent, the setting is removed. */
  [IPC_CHANNELS.WORKSPACE_SETTINGS_UPDATE](
    workspaceId: string,
    key: keyof WorkspaceSettings,
    value: WorkspaceSettings[keyof WorkspaceSettings],
  ): void;

  [IPC_CHANNELS.TOOL_ICONS_GET_MAPPINGS](): ToolIconMapping[];
  /** Returns the path of the file that assigns icons to command-line programs. */
  [IPC_CHANNELS.TOOL_ICONS_GET_PATH](): string;
  [IPC_CHANNELS.LOGO_GET_URL](serviceUrl: string, provider?: string): string | null;

  [IPC_CHANNELS.NOTIFICATION_SHOW](title: string, body: string, workspaceId: string, sessionId: string): void;
  [IPC_CHANNELS.BADGE_UPDATE](count: number): void;
  [IPC_CHANNELS.BADGE_CLEAR](): void;
  /** `dataUrl` is an image of the application's icon with the badge drawn on it. */
  [IPC_CHANNELS.BADGE_SET_ICON](dataUrl: string): void;

  [IPC_CHANNELS.AUTO_LAUNCH_GET](): boolean;
  [IPC_CHANNELS.AUTO_LAUNCH_SET](enabled: boolean): void;

  [IPC_CHANNELS.GET_GIT_BRANCH](dirPath: string): string | null;
  [IPC_CHANNELS.GITBASH_CHECK](): GitBashStatus;
  [IPC_CHANNELS.GITBASH_BROWSE](): string | null;
  [IPC_CHANNELS.GITBASH_SET_PATH](path: string): Outcome;
}

export type RequestChannel = keyof Requests;
