import type { KeyResult, WorkspaceDefaults } from '@zorva-agent/core';

/** The answer of a request that reports its failure instead of failing: `Value` on success. */
export type Outcome<Value = unknown> = ({ success: true } & Value) | { success: false; error?: string };

/** For `baseUrl`, `defaultModel` and `models`, an absent field leaves what is stored and null clears it. */
export interface LlmConnectionSetup {
  slug: string;
  /** An API key, or the access token of a signed-in connection. Kept in the credential store only. */
  credential?: string;
  baseUrl?: string | null;
  defaultModel?: string | null;
  models?: string[] | null;
}

export type OAuthResult = Outcome;

export type ClaudeOAuthResult = Outcome;

/** The answer to a credential request; `value`, a name with a password, or `headers`, as its mode asks. */
export interface CredentialResponse {
  type: 'credential';
  value?: string;
  username?: string;
  password?: string;
  headers?: Record<string, string>;
  /** The other fields then mean nothing. */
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
  /** Below the searched folder, joined by "/". */
  relativePath: string;
  type: 'file' | 'directory';
}

export interface SessionSearchResult {
  sessionId: string;
  /** All matches in the session; `matches` holds the first few. */
  matchCount: number;
  matches: SessionSearchMatch[];
}

export interface SessionSearchMatch {
  sessionId: string;
  /** Line of the session file, from 1. */
  lineNumber: number;
  /** The match with some text around it. */
  snippet: string;
  /** What was searched for. */
  matchText: string;
}

export type McpValidationResult = Outcome<{ tools?: string[] }>;

export type McpToolsResult = Outcome<{ tools: McpToolWithPermission[] }>;

export interface McpToolWithPermission {
  name: string;
  description?: string;
  /** Runs in the mode "safe" without asking. */
  allowed: boolean;
}

export type NewKeyResult = Pick<KeyResult, 'title' | 'targetValue' | 'unit'>;

export interface NewObjective {
  title: string;
  keyResults?: NewKeyResult[];
  dueDate?: number;
}

export const PROFILE_FIELDS = ['name', 'timezone', 'language', 'city', 'country', 'notes'] as const;

/** What users say of themselves in the preferences. */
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
  /** Null until a check has answered. */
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

/** Only Windows needs Git Bash: elsewhere it counts as found, without a path. */
export interface GitBashStatus {
  found: boolean;
  path: string | null;
  platform: 'win32' | 'darwin' | 'linux';
}

/** Where a link of the application's own URL scheme leads: to a view, or to an action. */
export interface DeepLinkNavigation {
  view?: string;
  action?: string;
  /** `id` names what the action is about; the rest are the link's query parameters. */
  actionParams?: Record<string, string>;
}
