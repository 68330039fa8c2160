import type { FileAttachment, KeyResult, WorkspaceDefaults } from '@zorva-agent/core';

/**
 * The answer to a request that can fail. A failure is returned and not thrown. A successful answer also has the fields
 * of `Value`.
 */
export type Outcome<Value = unknown> = ({ success: true } & Value) | Failure;

interface Failure {
  success: false;
  error?: string;
  /** Set when the user must first sign in to the source. */
  code?: 'needs_auth';
}

/** An attachment that is stored with a draft. */
export type DraftAttachment = FileAttachment & Required<Pick<FileAttachment, 'id'>>;

/**
 * What the user has entered for a connection. If `baseUrl`, `defaultModel` or `models` is absent, its stored value
 * stays. If it is null, the stored value is removed.
 */
export interface LlmConnectionSetup {
  slug: string;
  /** An API key, or the access token of a signed-in connection. It is stored only in the credential store. */
  credential?: string;
  baseUrl?: string | null;
  defaultModel?: string | null;
  models?: string[] | null;
}

export type OAuthResult = Outcome;

export type ClaudeOAuthResult = Outcome;

/**
 * The user's answer when an agent asks for a credential. The mode of the request decides which fields are set: `value`,
 * `username` and `password`, or `headers`.
 */
export interface CredentialResponse {
  type: 'credential';
  value?: string;
  username?: string;
  password?: string;
  headers?: Record<string, string>;
  /** True if the user has refused to answer. The other fields are then ignored. */
  cancelled: boolean;
}

export interface WorkspaceSettings extends Omit<WorkspaceDefaults, 'colorTheme'> {
  name?: string;
  localMcpEnabled?: boolean;
}

/** A file or a folder of a skill. In a list, the folders come first, and both are sorted by name. `size` is in bytes. */
export type SkillFile = { name: string } & (
  | { type: 'file'; size: number }
  | { type: 'directory'; children: SkillFile[] }
);

export type SessionFile = { name: string; path: string } & (
  | { type: 'file'; size: number }
  | { type: 'directory'; children: SessionFile[] }
);

export interface FileSearchResult {
  name: string;
  path: string;
  /** The path below the searched folder, with "/" between the names. */
  relativePath: string;
  type: 'file' | 'directory';
}

export interface SessionSearchResult {
  sessionId: string;
  /**
   * The number of messages that contain the text, but never more than ten. `matches` contains only the first few of
   * them.
   */
  matchCount: number;
  matches: SessionSearchMatch[];
}

export interface SessionSearchMatch {
  sessionId: string;
  /** The line of the session file, counted from 1. */
  lineNumber: number;
  /** The match with some text around it. */
  snippet: string;
  /** The text that was searched for. */
  matchText: string;
}

export type McpValidationResult = Outcome<{ tools?: string[] }>;

export type McpToolsResult = Outcome<{ tools: McpToolWithPermission[] }>;

export interface McpToolWithPermission {
  name: string;
  description?: string;
  /** True if the permission mode "safe" allows the tool without asking the user. */
  allowed: boolean;
}

export type NewKeyResult = Pick<KeyResult, 'title' | 'targetValue' | 'unit'>;

export interface NewObjective {
  title: string;
  keyResults?: NewKeyResult[];
  dueDate?: number;
}

export const PROFILE_FIELDS = ['name', 'timezone', 'language', 'city', 'country', 'notes'] as const;

/** What users have entered about themselves in the preferences. */
export type Profile = Record<(typeof PROFILE_FIELDS)[number], string>;

/** An icon, and the command-line programs for which it is shown. */
export interface ToolIconMapping {
  id: string;
  displayName: string;
  iconDataUrl: string;
  commands: string[];
}

export interface ThemePreferences {
  mode: string;
  colorTheme: string;
  font: string;
}

export interface UpdateInfo {
  available: boolean;
  currentVersion: string;
  /** Null until the application has received the list of releases. */
  latestVersion: string | null;
  downloadState: 'idle' | 'downloading' | 'ready' | 'installing' | 'error';
  /** In percent, without decimals. */
  downloadProgress: number;
  error?: string;
}

/** An error in a page, for a crash report. */
export interface PageFailure {
  message: string;
  stack?: string;
  tags?: Record<string, string>;
  extra?: Record<string, string | boolean>;
}

/** Only Windows needs Git Bash. On other systems `found` is true and `path` is null. */
export interface GitBashStatus {
  found: boolean;
  path: string | null;
  platform: 'win32' | 'darwin' | 'linux';
}

/** The target of a link with the application's own URL scheme: a view or an action. */
export interface DeepLinkNavigation {
  view?: string;
  action?: string;
  /**
   * The details of the action. `id` is the id of the session or other object that the action changes. The other values
   * are the link's query parameters.
   */
  actionParams?: Record<string, string>;
}

/** A configuration file in which the user has written something that the application cannot read. */
export interface IncompleteFile {
  path: string;
  /** Relative to the workspace's folder or the configuration folder. */
  name: string;
}
