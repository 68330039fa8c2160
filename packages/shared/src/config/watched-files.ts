import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Coverage } from '../utils/index.ts';

// Says what each file in the configuration folder and in a workspace contains, so that a change can be reported to the
// right callback.

/** What a change on disk may have affected. Read the file to find out what really changed. */
export type WatchedFile =
  | { kind: 'config' | 'preferences' | 'app-theme' | 'default-permissions' }
  | { kind: 'preset-theme'; id: string }
  | { kind: 'agents'; workspaceId: string }
  | { kind: 'workspace-permissions' | 'hooks' | 'statuses' | 'labels' | 'views' | 'sources-folder' | 'skills-folder' }
  | { kind: 'workspace-config' }
  | { kind: 'status-icon'; name: string }
  | { kind: 'source-config' | 'source-guide' | 'source-permissions' | 'source-icon'; slug: string }
  | { kind: 'skill' | 'skill-icon'; slug: string }
  | { kind: 'session'; id: string };

const CONFIG_DIR_FILES: Record<string, WatchedFile> = {
  'config.json': { kind: 'config' },
  'preferences.json': { kind: 'preferences' },
  'theme.json': { kind: 'app-theme' },
  'permissions/default.json': { kind: 'default-permissions' },
};

const WORKSPACE_FILES: Record<string, WatchedFile> = {
  'config.json': { kind: 'workspace-config' },
  'permissions.json': { kind: 'workspace-permissions' },
  'hooks.json': { kind: 'hooks' },
  'statuses/config.json': { kind: 'statuses' },
  'labels/config.json': { kind: 'labels' },
  'views.json': { kind: 'views' },
  // These folders are listed too, because moving a whole folder causes only one event, for the folder itself.
  sources: { kind: 'sources-folder' },
  skills: { kind: 'skills-folder' },
};

/** Whether the folder contains any file of a workspace, even if it is no complete workspace. */
export function hasWorkspaceFiles(folder: string): boolean {
  const names = [...Object.keys(WORKSPACE_FILES), 'sessions', '.claude-plugin'];
  return names.some((name) => existsSync(join(folder, name)));
}

const SOURCE_FILES: Record<string, 'source-config' | 'source-guide' | 'source-permissions'> = {
  'config.json': 'source-config',
  'guide.md': 'source-guide',
  'permissions.json': 'source-permissions',
};

const ICON_FILE = /^icon\.(svg|png|jpe?g)$/i;

export function coversConfigFolder(relativeFolder: string): boolean {
  return /^(themes|permissions|workspaces(\/[^/]+(\/agents(\/[^/]+)?)?)?)$/.test(relativeFolder);
}

/**
 * Decides whether a folder in a workspace is watched. Folders inside a session's folder are not, nor are folders that
 * other programs keep in the workspace.
 */
export function coversWorkspaceFolder(relativeFolder: string): Coverage {
  if (/^sessions\/[^/]+$/.test(relativeFolder)) return 'soon';
  return /^(sources|skills)(\/[^/]+)?$|^statuses(\/icons)?$|^(labels|sessions)$/.test(relativeFolder);
}

export function configFileAt(relativePath: string): WatchedFile | undefined {
  // A name with a dot is a file, such as the queue of the agents' messages.
  const agent = /^workspaces\/([^/]+)\/agents(?:\/[^/.]+|\/[^/]+\/agent\.json)?$/.exec(relativePath);
  if (agent?.[1] !== undefined) return { kind: 'agents', workspaceId: agent[1] };
  const theme = /^themes\/(.*)\.json$/.exec(relativePath);
  return theme?.[1] !== undefined ? { kind: 'preset-theme', id: theme[1] } : ownEntry(CONFIG_DIR_FILES, relativePath);
}

export function workspaceFileAt(relativePath: string): WatchedFile | undefined {
  const [folder, entry, name, ...deeper] = relativePath.split('/');
  if (entry === undefined || folder === 'labels') return ownEntry(WORKSPACE_FILES, relativePath);
  if (deeper.length > 0) return undefined;
  switch (folder) {
    case 'sources': {
      if (name === undefined) return { kind: 'sources-folder' };
      const kind = ICON_FILE.test(name) ? 'source-icon' : ownEntry(SOURCE_FILES, name);
      return kind && { kind, slug: entry };
    }
    case 'skills':
      if (name === undefined) return { kind: 'skills-folder' };
      if (name === 'SKILL.md') return { kind: 'skill', slug: entry };
      return ICON_FILE.test(name) ? { kind: 'skill-icon', slug: entry } : undefined;
    case 'sessions':
      return name === undefined || name === 'session.jsonl' ? { kind: 'session', id: entry } : undefined;
    case 'statuses':
      return entry === 'icons' && name !== undefined
        ? { kind: 'status-icon', name }
        : ownEntry(WORKSPACE_FILES, relativePath);
    default:
      return undefined;
  }
}

function ownEntry<Value>(table: Record<string, Value>, key: string): Value | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}
