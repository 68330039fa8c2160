import type { KeyResult, WorkspaceDefaults } from '@zorva-agent/core';

/**
 * The answer of a request that returns its failure instead of throwing it. After a success it has the fields of
 * `Value`.
 */
export type Outcome<Value = unknown> = ({ success: true } & Value) | Failure;

interface Failure {
  success: false;
  error?: string;
  /** Set when the user must first sign in to the source. */
  code?: 'needs_auth';
}

/** For `baseUrl`, `defaultModel` and `models`, an absent field keeps the stored value, and null removes it. */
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
 * The answer to a credential request. The request's mode decides which fields are set: `value`, `username` and
 * `password`, or `headers`.
 */
export interface CredentialResponse {
  type: 'credential';
  value?: string;
  username?: string;
  password?: string;
  headers?: Record<string, string>;
  /** If true, the other fields are ignored. */
  cancelled: boolean;
}

export interface WorkspaceSettings extends Omit<WorkspaceDefaults, 'colorTheme'> {
  name?: string;
  localMcpEnabled?: boolean;
}

/** Entries are ordered folders first, then by name. Sizes are in bytes. */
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
  /** The number of messages that match, up to ten. `matches` holds the first few. */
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
  /** True if the mode "safe" runs the tool without asking. */
  allowed: boolean;
}

export type NewKeyResult = Pick<KeyResult, 'title' | 'targetValue' | 'unit'>;

export interface NewObjective {
  title: string;
  keyResults?: NewKeyResult[];
  dueDate?: number;
}

export const PROFILE_FIELDS = ['name', 'timezone', 'language', 'city', 'country', 'notes'] as const;

/** What users enter about themselves in the preferences. */
export type Profile = Record<(typeof PROFILE_FIELDS)[number], string>;

/** A tool icon and the command-line programs it stands for. */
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
  /** Null until the update feed has answered. */
  latestVersion: string | null;
  downloadState: 'idle' | 'downloading' | 'ready' | 'installing' | 'error';
  /** Whole percent. */
  downloadProgress: number;
  error?: string;
}

/** What went wrong in a page, for a crash report. */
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
  /** `id` is the session or other object that the action changes. The other values are the link's query parameters. */
  actionParams?: Record<string, string>;
}
