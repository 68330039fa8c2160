/** Every channel between the main process and the pages: its name in the code and on the wire. */
export const IPC_CHANNELS = {
  GET_SESSIONS: 'sessions:get',
  CREATE_SESSION: 'sessions:create',
  CREATE_SUB_SESSION: 'sessions:createSubSession',
  DELETE_SESSION: 'sessions:delete',
  GET_SESSION_MESSAGES: 'sessions:getMessages',
  SEND_MESSAGE: 'sessions:sendMessage',
  CANCEL_PROCESSING: 'sessions:cancel',
  KILL_SHELL: 'sessions:killShell',
  RESPOND_TO_PERMISSION: 'sessions:respondToPermission',
  RESPOND_TO_CREDENTIAL: 'sessions:respondToCredential',
  SESSION_COMMAND: 'sessions:command',
  GET_PENDING_PLAN_EXECUTION: 'sessions:getPendingPlanExecution',
  GET_SESSION_FILES: 'sessions:getFiles',
  GET_SESSION_NOTES: 'sessions:getNotes',
  SET_SESSION_NOTES: 'sessions:setNotes',
  WATCH_SESSION_FILES: 'sessions:watchFiles',
  UNWATCH_SESSION_FILES: 'sessions:unwatchFiles',
  SESSION_FILES_CHANGED: 'sessions:filesChanged',
  SEARCH_SESSIONS: 'sessions:searchContent',

  GET_TASK_OUTPUT: 'tasks:getOutput',

  GET_WORKSPACES: 'workspaces:get',
  CREATE_WORKSPACE: 'workspaces:create',
  CHECK_WORKSPACE_SLUG: 'workspaces:checkSlug',

  GET_WINDOW_WORKSPACE: 'window:getWorkspace',
  GET_WINDOW_MODE: 'window:getMode',
  OPEN_WORKSPACE: 'window:openWorkspace',
  OPEN_SESSION_IN_NEW_WINDOW: 'window:openSessionInNewWindow',
  SWITCH_WORKSPACE: 'window:switchWorkspace',
  CLOSE_WINDOW: 'window:close',
  WINDOW_CLOSE_REQUESTED: 'window:closeRequested',
  WINDOW_CONFIRM_CLOSE: 'window:confirmClose',
  WINDOW_SET_TRAFFIC_LIGHTS: 'window:setTrafficLights',
  WINDOW_FOCUS_STATE: 'window:focusState',
  WINDOW_GET_FOCUS_STATE: 'window:getFocusState',

  SESSION_EVENT: 'session:event',
  SESSION_GET_MODEL: 'session:getModel',
  SESSION_SET_MODEL: 'session:setModel',

  READ_FILE: 'file:read',
  READ_FILE_DATA_URL: 'file:readDataUrl',
  READ_FILE_BINARY: 'file:readBinary',
  OPEN_FILE_DIALOG: 'file:openDialog',
  READ_FILE_ATTACHMENT: 'file:readAttachment',
  STORE_ATTACHMENT: 'file:storeAttachment',
  GENERATE_THUMBNAIL: 'file:generateThumbnail',

  FS_SEARCH: 'fs:search',

  DEBUG_LOG: 'debug:log',

  GET_SYSTEM_THEME: 'theme:getSystemPreference',
  SYSTEM_THEME_CHANGED: 'theme:systemChanged',
  THEME_APP_CHANGED: 'theme:appChanged',
  THEME_GET_APP: 'theme:getApp',
  THEME_GET_PRESETS: 'theme:getPresets',
  THEME_LOAD_PRESET: 'theme:loadPreset',
  THEME_GET_COLOR_THEME: 'theme:getColorTheme',
  THEME_SET_COLOR_THEME: 'theme:setColorTheme',
  THEME_BROADCAST_PREFERENCES: 'theme:broadcastPreferences',
  THEME_PREFERENCES_CHANGED: 'theme:preferencesChanged',
  THEME_GET_WORKSPACE_COLOR_THEME: 'theme:getWorkspaceColorTheme',
  THEME_SET_WORKSPACE_COLOR_THEME: 'theme:setWorkspaceColorTheme',
  THEME_GET_ALL_WORKSPACE_THEMES: 'theme:getAllWorkspaceThemes',
  THEME_BROADCAST_WORKSPACE_THEME: 'theme:broadcastWorkspaceTheme',
  THEME_WORKSPACE_THEME_CHANGED: 'theme:workspaceThemeChanged',

  /** Reserved: nothing travels on it. */
  GET_VERSIONS: 'system:versions',
  GET_HOME_DIR: 'system:homeDir',
  IS_DEBUG_MODE: 'system:isDebugMode',

  UPDATE_CHECK: 'update:check',
  UPDATE_GET_INFO: 'update:getInfo',
  UPDATE_INSTALL: 'update:install',
  UPDATE_DISMISS: 'update:dismiss',
  UPDATE_GET_DISMISSED: 'update:getDismissed',
  UPDATE_AVAILABLE: 'update:available',
  UPDATE_DOWNLOAD_PROGRESS: 'update:downloadProgress',

  OPEN_URL: 'shell:openUrl',
  OPEN_FILE: 'shell:openFile',
  SHOW_IN_FOLDER: 'shell:showInFolder',

  MENU_NEW_CHAT: 'menu:newChat',
  MENU_NEW_WINDOW: 'menu:newWindow',
  MENU_OPEN_SETTINGS: 'menu:openSettings',
  MENU_KEYBOARD_SHORTCUTS: 'menu:keyboardShortcuts',
  MENU_TOGGLE_FOCUS_MODE: 'menu:toggleFocusMode',
  MENU_TOGGLE_SIDEBAR: 'menu:toggleSidebar',
  MENU_QUIT: 'menu:quit',
  MENU_MINIMIZE: 'menu:minimize',
  MENU_MAXIMIZE: 'menu:maximize',
  MENU_ZOOM_IN: 'menu:zoomIn',
  MENU_ZOOM_OUT: 'menu:zoomOut',
  MENU_ZOOM_RESET: 'menu:zoomReset',
  MENU_TOGGLE_DEVTOOLS: 'menu:toggleDevTools',
  MENU_UNDO: 'menu:undo',
  MENU_REDO: 'menu:redo',
  MENU_CUT: 'menu:cut',
  MENU_COPY: 'menu:copy',
  MENU_PASTE: 'menu:paste',
  MENU_SELECT_ALL: 'menu:selectAll',

  DEEP_LINK_NAVIGATE: 'deeplink:navigate',

  LOGOUT: 'auth:logout',
  SHOW_LOGOUT_CONFIRMATION: 'auth:showLogoutConfirmation',
  SHOW_DELETE_SESSION_CONFIRMATION: 'auth:showDeleteSessionConfirmation',

  CREDENTIAL_HEALTH_CHECK: 'credentials:healthCheck',

  ONBOARDING_GET_AUTH_STATE: 'onboarding:getAuthState',
  ONBOARDING_VALIDATE_MCP: 'onboarding:validateMcp',
  ONBOARDING_START_MCP_OAUTH: 'onboarding:startMcpOAuth',
  ONBOARDING_START_CLAUDE_OAUTH: 'onboarding:startClaudeOAuth',
  ONBOARDING_EXCHANGE_CLAUDE_CODE: 'onboarding:exchangeClaudeCode',
  ONBOARDING_HAS_CLAUDE_OAUTH_STATE: 'onboarding:hasClaudeOAuthState',
  ONBOARDING_CLEAR_CLAUDE_OAUTH_STATE: 'onboarding:clearClaudeOAuthState',

  LLM_CONNECTION_LIST: 'LLM_Connection:list',
  LLM_CONNECTION_LIST_WITH_STATUS: 'LLM_Connection:listWithStatus',
  LLM_CONNECTION_GET: 'LLM_Connection:get',
  LLM_CONNECTION_SAVE: 'LLM_Connection:save',
  LLM_CONNECTION_DELETE: 'LLM_Connection:delete',
  LLM_CONNECTION_TEST: 'LLM_Connection:test',
  LLM_CONNECTION_SET_DEFAULT: 'LLM_Connection:setDefault',
  LLM_CONNECTION_SET_WORKSPACE_DEFAULT: 'LLM_Connection:setWorkspaceDefault',
  LLM_CONNECTION_REFRESH_MODELS: 'LLM_Connection:refreshModels',
  LLM_CONNECTIONS_CHANGED: 'LLM_Connection:changed',

  CHATGPT_START_OAUTH: 'chatgpt:startOAuth',
  CHATGPT_CANCEL_OAUTH: 'chatgpt:cancelOAuth',
  CHATGPT_GET_AUTH_STATUS: 'chatgpt:getAuthStatus',
  CHATGPT_LOGOUT: 'chatgpt:logout',

  COPILOT_START_OAUTH: 'copilot:startOAuth',
  COPILOT_CANCEL_OAUTH: 'copilot:cancelOAuth',
  COPILOT_GET_AUTH_STATUS: 'copilot:getAuthStatus',
  COPILOT_LOGOUT: 'copilot:logout',
  COPILOT_DEVICE_CODE: 'copilot:deviceCode',

  SETUP_LLM_CONNECTION: 'settings:setupLlmConnection',
  SETTINGS_TEST_API_CONNECTION: 'settings:testApiConnection',
  SETTINGS_TEST_OPENAI_CONNECTION: 'settings:testOpenAiConnection',

  OPEN_FOLDER_DIALOG: 'dialog:openFolder',

  PREFERENCES_READ: 'preferences:read',
  PREFERENCES_WRITE: 'preferences:write',

  DRAFTS_GET: 'drafts:get',
  DRAFTS_SET: 'drafts:set',
  DRAFTS_DELETE: 'drafts:delete',
  DRAFTS_GET_ALL: 'drafts:getAll',

  SOURCES_GET: 'sources:get',
  SOURCES_CREATE: 'sources:create',
  SOURCES_DELETE: 'sources:delete',
  SOURCES_START_OAUTH: 'sources:startOAuth',
  SOURCES_SAVE_CREDENTIALS: 'sources:saveCredentials',
  SOURCES_CHANGED: 'sources:changed',
  SOURCES_GET_PERMISSIONS: 'sources:getPermissions',
  SOURCES_GET_MCP_TOOLS: 'sources:getMcpTools',

  WORKSPACE_GET_PERMISSIONS: 'workspace:getPermissions',
  WORKSPACE_READ_IMAGE: 'workspace:readImage',
  WORKSPACE_WRITE_IMAGE: 'workspace:writeImage',

  DEFAULT_PERMISSIONS_GET: 'permissions:getDefaults',
  DEFAULT_PERMISSIONS_CHANGED: 'permissions:defaultsChanged',

  AGENTS_LIST: 'agents:list',
  AGENTS_GET: 'agents:get',
  AGENTS_CREATE: 'agents:create',
  AGENTS_UPDATE: 'agents:update',
  AGENTS_DELETE: 'agents:delete',
  AGENTS_CHANGED: 'agents:changed',

  AUTO_LAUNCH_GET: 'auto-launch:get',
  AUTO_LAUNCH_SET: 'auto-launch:set',

  GOALS_LIST: 'goals:list',
  GOALS_CREATE: 'goals:create',
  GOALS_UPDATE_STATUS: 'goals:updateStatus',
  GOALS_DELETE: 'goals:delete',
  GOALS_ADD_KR: 'goals:addKeyResult',
  GOALS_CHECK_IN: 'goals:checkIn',

  SKILLS_GET: 'skills:get',
  SKILLS_GET_FILES: 'skills:getFiles',
  SKILLS_DELETE: 'skills:delete',
  SKILLS_OPEN_EDITOR: 'skills:openEditor',
  SKILLS_OPEN_FINDER: 'skills:openFinder',
  SKILLS_CHANGED: 'skills:changed',

  STATUSES_LIST: 'statuses:list',
  STATUSES_REORDER: 'statuses:reorder',
  STATUSES_CHANGED: 'statuses:changed',

  LABELS_LIST: 'labels:list',
  LABELS_CREATE: 'labels:create',
  LABELS_DELETE: 'labels:delete',
  LABELS_CHANGED: 'labels:changed',

  VIEWS_LIST: 'views:list',
  VIEWS_SAVE: 'views:save',

  WORKSPACE_SETTINGS_GET: 'workspaceSettings:get',
  WORKSPACE_SETTINGS_UPDATE: 'workspaceSettings:update',

  TOOL_ICONS_GET_MAPPINGS: 'toolIcons:getMappings',

  LOGO_GET_URL: 'logo:getUrl',

  NOTIFICATION_SHOW: 'notification:show',
  NOTIFICATION_NAVIGATE: 'notification:navigate',
  NOTIFICATION_GET_ENABLED: 'notification:getEnabled',
  NOTIFICATION_SET_ENABLED: 'notification:setEnabled',

  INPUT_GET_AUTO_CAPITALISATION: 'input:getAutoCapitalisation',
  INPUT_SET_AUTO_CAPITALISATION: 'input:setAutoCapitalisation',
  INPUT_GET_SEND_MESSAGE_KEY: 'input:getSendMessageKey',
  INPUT_SET_SEND_MESSAGE_KEY: 'input:setSendMessageKey',
  INPUT_GET_SPELL_CHECK: 'input:getSpellCheck',
  INPUT_SET_SPELL_CHECK: 'input:setSpellCheck',

  POWER_GET_KEEP_AWAKE: 'power:getKeepAwake',
  POWER_SET_KEEP_AWAKE: 'power:setKeepAwake',

  APPEARANCE_GET_RICH_TOOL_DESCRIPTIONS: 'appearance:getRichToolDescriptions',
  APPEARANCE_SET_RICH_TOOL_DESCRIPTIONS: 'appearance:setRichToolDescriptions',

  BADGE_UPDATE: 'badge:update',
  BADGE_CLEAR: 'badge:clear',
  BADGE_SET_ICON: 'badge:setIcon',
  BADGE_DRAW: 'badge:draw',

  GET_RELEASE_NOTES: 'releaseNotes:get',
  GET_LATEST_RELEASE_VERSION: 'releaseNotes:getLatestVersion',

  GET_GIT_BRANCH: 'git:getBranch',

  GITBASH_CHECK: 'gitbash:check',
  GITBASH_BROWSE: 'gitbash:browse',
  GITBASH_SET_PATH: 'gitbash:setPath',
} as const;

/**
 * The union of the names on the wire, and not of the keys: 'sessions:get' belongs to it,
 * 'GET_SESSIONS' does not. It is computed from the object, so a new entry extends it without a
 * change here. This relies on as const, without which each value would have the type string and
 * the union would accept any text. Two entries with the same string would become a single member
 * of the union, and the compiler would not report the duplicate, so each new name has to be
 * checked against the existing ones.
 */
export type IpcChannel = (typeof IPC_CHANNELS)[keyof typeof IPC_CHANNELS];
