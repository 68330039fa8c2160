import type { PermissionMode } from '@zorva-agent/core';
import type { SourceFilter } from './navigation.ts';
import type { SettingsSubpage } from './settings-pages.ts';

/**
 * A text that identifies a view or an action, such as "allSessions/session/my-session". Links and the address of a
 * window contain routes. The type allows any text, so `parseRoute` must check it.
 */
export type Route = string;

interface NewSession {
  input?: string;
  name?: string;
  /** If true, the text in `input` is sent. If not, it is only put into the composer. */
  send?: boolean;
  status?: string;
  label?: string;
}

export const routes = {
  action: {
    newSession(options: NewSession = {}): Route {
      const query = new URLSearchParams();
      for (const [key, value] of Object.entries(options)) {
        if (value !== undefined && value !== false) query.set(key, String(value));
      }
      return query.size > 0 ? `action/new-session?${query}` : 'action/new-session';
    },
    renameSession: (sessionId: string, name: string): Route =>
      `${path('action', 'rename-session', sessionId)}?name=${encodeURIComponent(name)}`,
    deleteSession: (sessionId: string): Route => path('action', 'delete-session', sessionId),
    flagSession: (sessionId: string): Route => path('action', 'flag-session', sessionId),
    unflagSession: (sessionId: string): Route => path('action', 'unflag-session', sessionId),
    oauth: (sourceSlug: string): Route => path('action', 'oauth', sourceSlug),
    addSource: (): Route => 'action/add-source',
    deleteSource: (sourceSlug: string): Route => path('action', 'delete-source', sourceSlug),
    setPermissionMode: (sessionId: string, mode: PermissionMode): Route =>
      `${path('action', 'set-mode', sessionId)}?mode=${mode}`,
    copyToClipboard: (text: string): Route => `action/copy?text=${encodeURIComponent(text)}`,
  },

  view: {
    allSessions: (sessionId?: string) => select('allSessions', 'session', sessionId),
    flagged: (sessionId?: string) => select('flagged', 'session', sessionId),
    archived: (sessionId?: string) => select('archived', 'session', sessionId),
    state: (stateId: string, sessionId?: string) => select(path('state', stateId), 'session', sessionId),
    label: (labelId: string, sessionId?: string) => select(path('label', labelId), 'session', sessionId),
    view: (viewId: string, sessionId?: string) => select(path('view', viewId), 'session', sessionId),
    sources: ({ sourceSlug, type }: { sourceSlug?: string; type?: SourceFilter['sourceType'] } = {}) =>
      select(type ? `sources/${type}` : 'sources', 'source', sourceSlug),
    sourcesApi: (sourceSlug?: string) => select('sources/api', 'source', sourceSlug),
    sourcesMcp: (sourceSlug?: string) => select('sources/mcp', 'source', sourceSlug),
    sourcesLocal: (sourceSlug?: string) => select('sources/local', 'source', sourceSlug),
    skills: (skillSlug?: string) => select('skills', 'skill', skillSlug),
    agents: (agentSlug?: string) => select('agents', 'agent', agentSlug),
    agentTeam: (teamId: string): Route => path('agents', 'team', teamId),
    /** If no subpage is given, the window opens the settings page that it showed last. */
    settings: (subpage?: SettingsSubpage): Route => (subpage ? `settings/${subpage}` : 'settings'),
  },
} as const;

function select(list: string, kind: string, id?: string): Route {
  return id ? `${list}/${path(kind, id)}` : list;
}

/**
 * Joins ids to a route. Encodes them, because the ids of skills and sources are names of folders, which can contain any
 * character.
 */
function path(...segments: string[]): Route {
  return segments.map(encodeURIComponent).join('/');
}
