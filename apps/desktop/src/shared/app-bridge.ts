/*
 * Describes the object that a page finds at window.appBridge, through two tables that give each
 * listed member a channel and a number of values. The tables are plain data at run time, and the
 * member types are computed from the same tables, so a name, its channel and its signature stay in
 * step. A request carries the arguments that Requests declares for its channel and is answered by
 * a promise. An event goes the other way, to a listener that stays until its returned function is
 * called. AppBridge joins both groups and adds the members that need a signature written by hand.
 */
import type { AuthState, SetupNeeds } from '@zorva-agent/core';
import { IPC_CHANNELS } from './channels.ts';
import type { EventChannel, Events } from './events.ts';
import type { WorkspaceSettings } from './records.ts';
import type { RequestChannel, Requests } from './requests.ts';
import type { SessionCommand, SessionCommandAnswer } from './session-commands.ts';

/**
 * The members of the bridge that send a request to the main process. Each entry contains the channel and the number of
 * arguments.
 */
export const REQUEST_MEMBERS = {
  getSessions: [IPC_CHANNELS.GET_SESSIONS, 0],
  getSessionMessages: [IPC_CHANNELS.GET_SESSION_MESSAGES, 1],
  createSession: [IPC_CHANNELS.CREATE_SESSION, 2],
  createSubSession: [IPC_CHANNELS.CREATE_SUB_SESSION, 3],
  deleteSession: [IPC_CHANNELS.DELETE_SESSION, 1],
  sendMessage: [IPC_CHANNELS.SEND_MESSAGE, 5],
  cancelProcessing: [IPC_CHANNELS.CANCEL_PROCESSING, 2],
  killShell: [IPC_CHANNELS.KILL_SHELL, 2],
  getTaskOutput: [IPC_CHANNELS.GET_TASK_OUTPUT, 1],
  respondToPermission: [IPC_CHANNELS.RESPOND_TO_PERMISSION, 4],
  respondToCredential: [IPC_CHANNELS.RESPOND_TO_CREDENTIAL, 3],
  sessionCommand: [IPC_CHANNELS.SESSION_COMMAND, 2],
  getPendingPlanExecution: [IPC_CHANNELS.GET_PENDING_PLAN_EXECUTION, 1],

  getWorkspaces: [IPC_CHANNELS.GET_WORKSPACES, 0],
  createWorkspace: [IPC_CHANNELS.CREATE_WORKSPACE, 2],
  checkWorkspaceSlug: [IPC_CHANNELS.CHECK_WORKSPACE_SLUG, 2],
  hasWorkspaceFiles: [IPC_CHANNELS.HAS_WORKSPACE_FILES, 1],
  getIncompleteFiles: [IPC_CHANNELS.GET_INCOMPLETE_FILES, 1],
  removeMissingWorkspace: [IPC_CHANNELS.REMOVE_MISSING_WORKSPACE, 1],

  getWindowWorkspace: [IPC_CHANNELS.GET_WINDOW_WORKSPACE, 0],
  getWindowMode: [IPC_CHANNELS.GET_WINDOW_MODE, 0],
  openWorkspace: [IPC_CHANNELS.OPEN_WORKSPACE, 1],
  openSessionInNewWindow: [IPC_CHANNELS.OPEN_SESSION_IN_NEW_WINDOW, 2],
  switchWorkspace: [IPC_CHANNELS.SWITCH_WORKSPACE, 1],
  closeWindow: [IPC_CHANNELS.CLOSE_WINDOW, 0],
  confirmCloseWindow: [IPC_CHANNELS.WINDOW_CONFIRM_CLOSE, 0],
  cancelCloseWindow: [IPC_CHANNELS.WINDOW_CANCEL_CLOSE, 0],
  setTrafficLightsVisible: [IPC_CHANNELS.WINDOW_SET_TRAFFIC_LIGHTS, 1],
  getWindowFocusState: [IPC_CHANNELS.WINDOW_GET_FOCUS_STATE, 0],

  readFile: [IPC_CHANNELS.READ_FILE, 1],
  readFileDataUrl: [IPC_CHANNELS.READ_FILE_DATA_URL, 1],
  readFileBinary: [IPC_CHANNELS.READ_FILE_BINARY, 1],
  openFileDialog: [IPC_CHANNELS.OPEN_FILE_DIALOG, 0],
  readFileAttachment: [IPC_CHANNELS.READ_FILE_ATTACHMENT, 1],
  storeAttachment: [IPC_CHANNELS.STORE_ATTACHMENT, 2],
  generateThumbnail: [IPC_CHANNELS.GENERATE_THUMBNAIL, 2],
  searchFiles: [IPC_CHANNELS.FS_SEARCH, 2],
  openFolderDialog: [IPC_CHANNELS.OPEN_FOLDER_DIALOG, 0],

  getSystemTheme: [IPC_CHANNELS.GET_SYSTEM_THEME, 0],
  getHomeDir: [IPC_CHANNELS.GET_HOME_DIR, 0],
  getDocsUrl: [IPC_CHANNELS.GET_DOCS_URL, 0],
  canShare: [IPC_CHANNELS.CAN_SHARE, 0],
  reportPageFailure: [IPC_CHANNELS.REPORT_PAGE_FAILURE, 1],
  isDebugMode: [IPC_CHANNELS.IS_DEBUG_MODE, 0],

  getGitBranch: [IPC_CHANNELS.GET_GIT_BRANCH, 1],
  checkGitBash: [IPC_CHANNELS.GITBASH_CHECK, 0],
  browseForGitBash: [IPC_CHANNELS.GITBASH_BROWSE, 0],
  setGitBashPath: [IPC_CHANNELS.GITBASH_SET_PATH, 1],

  checkForUpdates: [IPC_CHANNELS.UPDATE_CHECK, 0],
  getUpdateInfo: [IPC_CHANNELS.UPDATE_GET_INFO, 0],
  installUpdate: [IPC_CHANNELS.UPDATE_INSTALL, 0],
  dismissUpdate: [IPC_CHANNELS.UPDATE_DISMISS, 1],
  getDismissedUpdateVersion: [IPC_CHANNELS.UPDATE_GET_DISMISSED, 0],
  getReleaseNotes: [IPC_CHANNELS.GET_RELEASE_NOTES, 0],
  getLatestReleaseVersion: [IPC_CHANNELS.GET_LATEST_RELEASE_VERSION, 0],

  openUrl: [IPC_CHANNELS.OPEN_URL, 1],
  openFile: [IPC_CHANNELS.OPEN_FILE, 1],
  showInFolder: [IPC_CHANNELS.SHOW_IN_FOLDER, 1],

  menuQuit: [IPC_CHANNELS.MENU_QUIT, 0],
  menuNewWindow: [IPC_CHANNELS.MENU_NEW_WINDOW, 0],
  menuMinimize: [IPC_CHANNELS.MENU_MINIMIZE, 0],
  menuMaximize: [IPC_CHANNELS.MENU_MAXIMIZE, 0],
  menuZoomIn: [IPC_CHANNELS.MENU_ZOOM_IN, 0],
  menuZoomOut: [IPC_CHANNELS.MENU_ZOOM_OUT, 0],
  menuZoomReset: [IPC_CHANNELS.MENU_ZOOM_RESET, 0],
  menuToggleDevTools: [IPC_CHANNELS.MENU_TOGGLE_DEVTOOLS, 0],
  menuUndo: [IPC_CHANNELS.MENU_UNDO, 0],
  menuRedo: [IPC_CHANNELS.MENU_REDO, 0],
  menuCut: [IPC_CHANNELS.MENU_CUT, 0],
  menuCopy: [IPC_CHANNELS.MENU_COPY, 0],
  menuPaste: [IPC_CHANNELS.MENU_PASTE, 0],
  menuSelectAll: [IPC_CHANNELS.MENU_SELECT_ALL, 0],

  showLogoutConfirmation: [IPC_CHANNELS.SHOW_LOGOUT_CONFIRMATION, 0],
  showDeleteSessionConfirmation: [IPC_CHANNELS.SHOW_DELETE_SESSION_CONFIRMATION, 1],
  logout: [IPC_CHANNELS.LOGOUT, 0],
  getCredentialHealth: [IPC_CHANNELS.CREDENTIAL_HEALTH_CHECK, 0],

  showNotification: [IPC_CHANNELS.NOTIFICATION_SHOW, 4],
  updateBadgeCount: [IPC_CHANNELS.BADGE_UPDATE, 1],
  clearBadgeCount: [IPC_CHANNELS.BADGE_CLEAR, 0],
  setDockIconWithBadge: [IPC_CHANNELS.BADGE_SET_ICON, 1],

  getSignInWays: [IPC_CHANNELS.ONBOARDING_GET_SIGN_IN_WAYS, 0],
  startWorkspaceMcpOAuth: [IPC_CHANNELS.ONBOARDING_START_MCP_OAUTH, 1],
  startClaudeOAuth: [IPC_CHANNELS.ONBOARDING_START_CLAUDE_OAUTH, 0],
  exchangeClaudeCode: [IPC_CHANNELS.ONBOARDING_EXCHANGE_CLAUDE_CODE, 2],
  hasClaudeOAuthState: [IPC_CHANNELS.ONBOARDING_HAS_CLAUDE_OAUTH_STATE, 0],
  clearClaudeOAuthState: [IPC_CHANNELS.ONBOARDING_CLEAR_CLAUDE_OAUTH_STATE, 0],

  startChatGptOAuth: [IPC_CHANNELS.CHATGPT_START_OAUTH, 1],
  cancelChatGptOAuth: [IPC_CHANNELS.CHATGPT_CANCEL_OAUTH, 0],
  getChatGptAuthStatus: [IPC_CHANNELS.CHATGPT_GET_AUTH_STATUS, 1],
  chatGptLogout: [IPC_CHANNELS.CHATGPT_LOGOUT, 1],

  startCopilotOAuth: [IPC_CHANNELS.COPILOT_START_OAUTH, 1],
  cancelCopilotOAuth: [IPC_CHANNELS.COPILOT_CANCEL_OAUTH, 0],
  getCopilotAuthStatus: [IPC_CHANNELS.COPILOT_GET_AUTH_STATUS, 1],
  copilotLogout: [IPC_CHANNELS.COPILOT_LOGOUT, 1],

  setupLlmConnection: [IPC_CHANNELS.SETUP_LLM_CONNECTION, 1],
  testApiConnection: [IPC_CHANNELS.SETTINGS_TEST_API_CONNECTION, 3],
  testOpenAiConnection: [IPC_CHANNELS.SETTINGS_TEST_OPENAI_CONNECTION, 3],
  listLlmConnections: [IPC_CHANNELS.LLM_CONNECTION_LIST, 0],
  listLlmConnectionsWithStatus: [IPC_CHANNELS.LLM_CONNECTION_LIST_WITH_STATUS, 0],
  getLlmConnection: [IPC_CHANNELS.LLM_CONNECTION_GET, 1],
  saveLlmConnection: [IPC_CHANNELS.LLM_CONNECTION_SAVE, 1],
  deleteLlmConnection: [IPC_CHANNELS.LLM_CONNECTION_DELETE, 1],
  testLlmConnection: [IPC_CHANNELS.LLM_CONNECTION_TEST, 1],
  setDefaultLlmConnection: [IPC_CHANNELS.LLM_CONNECTION_SET_DEFAULT, 1],
  setWorkspaceDefaultLlmConnection: [IPC_CHANNELS.LLM_CONNECTION_SET_WORKSPACE_DEFAULT, 2],

  getSessionModel: [IPC_CHANNELS.SESSION_GET_MODEL, 2],
  setSessionModel: [IPC_CHANNELS.SESSION_SET_MODEL, 4],
  setTyping: [IPC_CHANNELS.SESSION_SET_TYPING, 2],

  getWorkspaceSettings: [IPC_CHANNELS.WORKSPACE_SETTINGS_GET, 1],
  updateWorkspaceSetting: [IPC_CHANNELS.WORKSPACE_SETTINGS_UPDATE, 3],

  readPreferences: [IPC_CHANNELS.PREFERENCES_READ, 0],
  writePreferences: [IPC_CHANNELS.PREFERENCES_WRITE, 1],
  updateProfile: [IPC_CHANNELS.PREFERENCES_UPDATE_PROFILE, 2],

  getDraft: [IPC_CHANNELS.DRAFTS_GET, 1],
  setDraft: [IPC_CHANNELS.DRAFTS_SET, 2],
  deleteDraft: [IPC_CHANNELS.DRAFTS_DELETE, 1],
  getAllDrafts: [IPC_CHANNELS.DRAFTS_GET_ALL, 0],
  getDraftAttachments: [IPC_CHANNELS.DRAFTS_GET_ATTACHMENTS, 1],
  addDraftAttachment: [IPC_CHANNELS.DRAFTS_ADD_ATTACHMENT, 2],
  removeDraftAttachment: [IPC_CHANNELS.DRAFTS_REMOVE_ATTACHMENT, 2],

  getSessionFiles: [IPC_CHANNELS.GET_SESSION_FILES, 1],
  getSessionNotes: [IPC_CHANNELS.GET_SESSION_NOTES, 1],
  setSessionNotes: [IPC_CHANNELS.SET_SESSION_NOTES, 3],
  watchSessionFiles: [IPC_CHANNELS.WATCH_SESSION_FILES, 1],
  unwatchSessionFiles: [IPC_CHANNELS.UNWATCH_SESSION_FILES, 0],
  searchSessionContent: [IPC_CHANNELS.SEARCH_SESSIONS, 3],

  getSources: [IPC_CHANNELS.SOURCES_GET, 1],
  createSource: [IPC_CHANNELS.SOURCES_CREATE, 2],
  deleteSource: [IPC_CHANNELS.SOURCES_DELETE, 2],
  startSourceOAuth: [IPC_CHANNELS.SOURCES_START_OAUTH, 2],
  saveSourceCredentials: [IPC_CHANNELS.SOURCES_SAVE_CREDENTIALS, 3],
  getSourcePermissionsConfig: [IPC_CHANNELS.SOURCES_GET_PERMISSIONS, 2],
  getWorkspacePermissionsConfig: [IPC_CHANNELS.WORKSPACE_GET_PERMISSIONS, 1],
  getDefaultPermissionsConfig: [IPC_CHANNELS.DEFAULT_PERMISSIONS_GET, 0],
  getMcpTools: [IPC_CHANNELS.SOURCES_GET_MCP_TOOLS, 2],

  getSkills: [IPC_CHANNELS.SKILLS_GET, 2],
  getSkillFiles: [IPC_CHANNELS.SKILLS_GET_FILES, 2],
  deleteSkill: [IPC_CHANNELS.SKILLS_DELETE, 2],
  openSkillInEditor: [IPC_CHANNELS.SKILLS_OPEN_EDITOR, 2],
  openSkillInFinder: [IPC_CHANNELS.SKILLS_OPEN_FINDER, 2],

  listAgents: [IPC_CHANNELS.AGENTS_LIST, 1],
  getAgent: [IPC_CHANNELS.AGENTS_GET, 1],
  createAgent: [IPC_CHANNELS.AGENTS_CREATE, 1],
  updateAgent: [IPC_CHANNELS.AGENTS_UPDATE, 3],
  deleteAgent: [IPC_CHANNELS.AGENTS_DELETE, 1],

  listGoals: [IPC_CHANNELS.GOALS_LIST, 1],
  createGoal: [IPC_CHANNELS.GOALS_CREATE, 2],
  updateGoalStatus: [IPC_CHANNELS.GOALS_UPDATE_STATUS, 3],
  deleteGoal: [IPC_CHANNELS.GOALS_DELETE, 2],
  addKeyResult: [IPC_CHANNELS.GOALS_ADD_KR, 3],
  checkInKeyResult: [IPC_CHANNELS.GOALS_CHECK_IN, 5],

  listStatuses: [IPC_CHANNELS.STATUSES_LIST, 1],
  reorderStatuses: [IPC_CHANNELS.STATUSES_REORDER, 2],
  listLabels: [IPC_CHANNELS.LABELS_LIST, 1],
  createLabel: [IPC_CHANNELS.LABELS_CREATE, 2],
  deleteLabel: [IPC_CHANNELS.LABELS_DELETE, 2],
  listViews: [IPC_CHANNELS.VIEWS_LIST, 1],
  saveViews: [IPC_CHANNELS.VIEWS_SAVE, 2],

  readWorkspaceImage: [IPC_CHANNELS.WORKSPACE_READ_IMAGE, 2],
  writeWorkspaceImage: [IPC_CHANNELS.WORKSPACE_WRITE_IMAGE, 4],

  getToolIconMappings: [IPC_CHANNELS.TOOL_ICONS_GET_MAPPINGS, 0],
  getToolIconsPath: [IPC_CHANNELS.TOOL_ICONS_GET_PATH, 0],
  getAppTheme: [IPC_CHANNELS.THEME_GET_APP, 0],
  loadPresetThemes: [IPC_CHANNELS.THEME_GET_PRESETS, 0],
  loadPresetTheme: [IPC_CHANNELS.THEME_LOAD_PRESET, 1],
  getWorkspaceColorTheme: [IPC_CHANNELS.THEME_GET_WORKSPACE_COLOR_THEME, 1],
  setWorkspaceColorTheme: [IPC_CHANNELS.THEME_SET_WORKSPACE_COLOR_THEME, 2],
  getAllWorkspaceThemes: [IPC_CHANNELS.THEME_GET_ALL_WORKSPACE_THEMES, 0],
  broadcastThemePreferences: [IPC_CHANNELS.THEME_BROADCAST_PREFERENCES, 1],
  broadcastWorkspaceThemeChange: [IPC_CHANNELS.THEME_BROADCAST_WORKSPACE_THEME, 2],
  getLogoUrl: [IPC_CHANNELS.LOGO_GET_URL, 2],

  getNotificationsEnabled: [IPC_CHANNELS.NOTIFICATION_GET_ENABLED, 0],
  setNotificationsEnabled: [IPC_CHANNELS.NOTIFICATION_SET_ENABLED, 1],
  getAutoCapitalisation: [IPC_CHANNELS.INPUT_GET_AUTO_CAPITALISATION, 0],
  setAutoCapitalisation: [IPC_CHANNELS.INPUT_SET_AUTO_CAPITALISATION, 1],
  getSendMessageKey: [IPC_CHANNELS.INPUT_GET_SEND_MESSAGE_KEY, 0],
  setSendMessageKey: [IPC_CHANNELS.INPUT_SET_SEND_MESSAGE_KEY, 1],
  getSpellCheck: [IPC_CHANNELS.INPUT_GET_SPELL_CHECK, 0],
  setSpellCheck: [IPC_CHANNELS.INPUT_SET_SPELL_CHECK, 1],
  getKeepAwakeWhileRunning: [IPC_CHANNELS.POWER_GET_KEEP_AWAKE, 0],
  setKeepAwakeWhileRunning: [IPC_CHANNELS.POWER_SET_KEEP_AWAKE, 1],
  getRichToolDescriptions: [IPC_CHANNELS.APPEARANCE_GET_RICH_TOOL_DESCRIPTIONS, 0],
  setRichToolDescriptions: [IPC_CHANNELS.APPEARANCE_SET_RICH_TOOL_DESCRIPTIONS, 1],
  getColorTheme: [IPC_CHANNELS.THEME_GET_COLOR_THEME, 0],
  setColorTheme: [IPC_CHANNELS.THEME_SET_COLOR_THEME, 1],
  getDefaultThinkingLevel: [IPC_CHANNELS.SETTINGS_GET_DEFAULT_THINKING_LEVEL, 0],
  setDefaultThinkingLevel: [IPC_CHANNELS.SETTINGS_SET_DEFAULT_THINKING_LEVEL, 1],
  getAutoLaunch: [IPC_CHANNELS.AUTO_LAUNCH_GET, 0],
  setAutoLaunch: [IPC_CHANNELS.AUTO_LAUNCH_SET, 1],
} as const satisfies Record<string, RequestEntry>;

/**
 * The members of the bridge that subscribe to an event of the main process. Each entry contains the channel and the
 * number of values that a listener receives.
 */
export const EVENT_MEMBERS = {
  onSessionEvent: [IPC_CHANNELS.SESSION_EVENT, 1],
  onCloseRequested: [IPC_CHANNELS.WINDOW_CLOSE_REQUESTED, 0],
  onWindowFocusChange: [IPC_CHANNELS.WINDOW_FOCUS_STATE, 1],
  onSystemThemeChange: [IPC_CHANNELS.SYSTEM_THEME_CHANGED, 1],
  onUpdateAvailable: [IPC_CHANNELS.UPDATE_AVAILABLE, 1],
  onUpdateDownloadProgress: [IPC_CHANNELS.UPDATE_DOWNLOAD_PROGRESS, 1],
  onMenuNewChat: [IPC_CHANNELS.MENU_NEW_CHAT, 0],
  onMenuOpenSettings: [IPC_CHANNELS.MENU_OPEN_SETTINGS, 0],
  onMenuKeyboardShortcuts: [IPC_CHANNELS.MENU_KEYBOARD_SHORTCUTS, 0],
  onMenuToggleFocusMode: [IPC_CHANNELS.MENU_TOGGLE_FOCUS_MODE, 0],
  onMenuToggleSidebar: [IPC_CHANNELS.MENU_TOGGLE_SIDEBAR, 0],
  onDeepLinkNavigate: [IPC_CHANNELS.DEEP_LINK_NAVIGATE, 1],
  onNotificationNavigate: [IPC_CHANNELS.NOTIFICATION_NAVIGATE, 1],
  onBadgeDraw: [IPC_CHANNELS.BADGE_DRAW, 1],
  onCopilotDeviceCode: [IPC_CHANNELS.COPILOT_DEVICE_CODE, 1],
  onSettingsChanged: [IPC_CHANNELS.SETTINGS_CHANGED, 0],
  onLlmConnectionsChanged: [IPC_CHANNELS.LLM_CONNECTIONS_CHANGED, 0],
  onSessionFilesChanged: [IPC_CHANNELS.SESSION_FILES_CHANGED, 1],
  onSourcesChanged: [IPC_CHANNELS.SOURCES_CHANGED, 1],
  onDefaultPermissionsChanged: [IPC_CHANNELS.DEFAULT_PERMISSIONS_CHANGED, 0],
  onSkillsChanged: [IPC_CHANNELS.SKILLS_CHANGED, 1],
  onAgentsChanged: [IPC_CHANNELS.AGENTS_CHANGED, 1],
  onStatusesChanged: [IPC_CHANNELS.STATUSES_CHANGED, 1],
  onLabelsChanged: [IPC_CHANNELS.LABELS_CHANGED, 1],
  onAppThemeChange: [IPC_CHANNELS.THEME_APP_CHANGED, 1],
  onThemePreferencesChange: [IPC_CHANNELS.THEME_PREFERENCES_CHANGED, 1],
  onWorkspaceThemeChange: [IPC_CHANNELS.THEME_WORKSPACE_THEME_CHANGED, 1],
} as const satisfies Record<string, EventEntry>;

/**
 * The mapped type makes one pair for each request channel, and the index at its end turns these
 * pairs into a union. This ties a channel to its own number of arguments: an existing channel with
 * the count of another one does not compile, which a plain pair of channel and number would allow.
 * The pairs are readonly because the table is declared with as const, and a readonly tuple cannot
 * be assigned to a mutable one.
 */
type RequestEntry = {
  /**
   * Required makes optional parameters count as well. For the parameters (id: string, limit?:
   * number) the length would be 1 | 2, and the table could then contain either number. With
   * Required it is exactly 2. Whoever adds an optional parameter to a request must therefore raise
   * the number in REQUEST_MEMBERS too, or the table no longer compiles.
   */
  [Channel in RequestChannel]: readonly [Channel, Required<Parameters<Requests[Channel]>>['length']];
}[RequestChannel];

/**
 * Works like RequestEntry, but counts the values after Payload has dropped a lone null. An event
 * declared as [null] must be listed with 0, and one declared as [string] with 1. Changing an event
 * from no value to one value in Events therefore makes its entry in EVENT_MEMBERS fail to compile
 * until the number is changed as well.
 */
type EventEntry = { [Channel in EventChannel]: readonly [Channel, Payload<Channel>['length']] }[EventChannel];

/**
 * The arguments that a listener of the event receives. A listener gets no arguments if the event's only value is null.
 */
type Payload<Channel extends EventChannel> = Events[Channel] extends [null] ? [] : Events[Channel];

/**
 * Gives AppBridge one method for each key of REQUEST_MEMBERS, so a new request needs an entry in
 * the table and no declaration by hand. Renaming a key renames the method for the pages, while the
 * channel stays the same. A channel that has no entry in the table gets no method here.
 */
type RequestMembers = {
  /**
   * Index 0 picks the channel from the pair; the number at index 1 plays no part in the signature.
   * For getGitBranch the pair is [IPC_CHANNELS.GET_GIT_BRANCH, 1], so the member becomes
   * Ask<'git:getBranch'>. This depends on the literal types that as const keeps in both
   * IPC_CHANNELS and the table: with a plain string in that place, the link from the member to its
   * entry in Requests would be lost.
   */
  [Member in keyof typeof REQUEST_MEMBERS]: Ask<(typeof REQUEST_MEMBERS)[Member][0]>;
};

/**
 * Turns the signature that Requests declares for a channel into the one that a page calls. The
 * parameters stay as they are, including optional ones, and the result is wrapped in a promise
 * because the answer comes from another process. A request declared as (path: string) => string
 * becomes (path: string) => Promise<string>. A caller has to await even an answer that is a simple
 * value.
 */
type Ask<Channel extends RequestChannel> = (
  ...args: Parameters<Requests[Channel]>
) => Promise<ReturnType<Requests[Channel]>>;

/**
 * Gives AppBridge one subscribing method for each key of EVENT_MEMBERS. The page gets no method
 * here to send an event, since the members in this group just take a listener.
 */
type EventMembers = {
  /**
   * The channel at index 0 decides what the listener receives. For onWindowFocusChange the
   * listener gets one value, and for onCloseRequested it gets none. The caller keeps the function
   * that the member returns if it has to unsubscribe later, for example when a component is
   * removed; a listener that should live as long as the page can ignore it.
   */
  [Member in keyof typeof EVENT_MEMBERS]: Subscribe<(typeof EVENT_MEMBERS)[Member][0]>;
};

/** Adds a listener, even if it was added before. The returned function removes it once. */
type Subscribe<Channel extends EventChannel> = (listener: (...payload: Payload<Channel>) => void) => () => void;

/** The page's connection to the main process. Everything that a page requests or receives goes through it. */
export interface AppBridge extends RequestMembers, EventMembers {
  // These members are in the tables above too, but need a more exact type. The type of the answer depends on the
  // command, and the type of the value depends on the key.
  sessionCommand<Command extends SessionCommand>(
    sessionId: string,
    command: Command,
  ): Promise<SessionCommandAnswer<Command['type']>>;
  /**
   * Key is inferred from the second argument, and the value must then have the type of that
   * setting. The signature taken from the table cannot express this link: there the key and the
   * value are separate parameters, so a value that fits one setting would be accepted for another.
   * An interface that declares an inherited member again must stay compatible with it, so a change
   * to this request in Requests can require a change here too.
   */
  updateWorkspaceSetting<Key extends keyof WorkspaceSettings>(
    workspaceId: string,
    key: Key,
    value: WorkspaceSettings[Key],
  ): Promise<void>;

  // Both members send the same request, and each returns one part of the answer.
  getAuthState(): Promise<AuthState>;
  /**
   * Like getAuthState, this member has no entry in REQUEST_MEMBERS, because an entry there stands
   * for the whole answer of a channel. Code that creates members from the table does not produce
   * these two, so each needs an implementation of its own. A page that calls both sends the
   * request twice.
   */
  getSetupNeeds(): Promise<SetupNeeds>;

  /**
   * Registers a function that saves what the page has not saved yet. The function runs before the window closes or the
   * application quits, and gets a moment to finish.
   */
  beforePageEnds(save: () => Promise<unknown>): () => void;
  /** Writes to the main process's log. */
  debugLog(...values: unknown[]): void;
  /** Returns the versions immediately, because the page already has them. */
  getVersions(): { runtime: string; engine: string; shell: string };
}

/**
 * The imports make this file a module, where a plain interface named Window would be a new local
 * type. The global block is needed to reach the one that the browser's types declare.
 */
declare global {
  // Interfaces with the same name are merged, so this adds a member to the existing Window and
  // leaves the others as they are.
  interface Window {
    /**
     * The member is not optional, so code can use it without a check for undefined. The compiler
     * cannot verify that it is there at run time: it must be set before a module that uses it
     * while loading is evaluated. The window-state module is such a case, because it subscribes to
     * focus changes at its top level. The readonly modifier stops assignments in typed code, but
     * has no effect at run time.
     */
    readonly appBridge: AppBridge;
  }
}
