import type { SourceType } from '@zorva-agent/core';
import { isValidSettingsSubpage, type SettingsSubpage } from './settings-pages.ts';

/**
 * What a window shows: a list, the selected item and the right sidebar. Never change a state in place, but replace it
 * by a new one.
 */
export type NavigationState =
  | SessionsNavigationState
  | SourcesNavigationState
  | SettingsNavigationState
  | SkillsNavigationState
  | AgentsNavigationState;

export interface SessionsNavigationState {
  navigator: 'sessions';
  filter: SessionFilter;
  details: { type: 'session'; sessionId: string } | null;
  rightSidebar?: RightSidebarPanel;
}

export interface SourcesNavigationState {
  navigator: 'sources';
  filter?: SourceFilter;
  details: { type: 'source'; sourceSlug: string } | null;
  rightSidebar?: RightSidebarPanel;
}

export interface SettingsNavigationState {
  navigator: 'settings';
  subpage: SettingsSubpage;
  rightSidebar?: RightSidebarPanel;
}

export interface SkillsNavigationState {
  navigator: 'skills';
  details: { type: 'skill'; skillSlug: string } | null;
  rightSidebar?: RightSidebarPanel;
}

export interface AgentsNavigationState {
  navigator: 'agents';
  details: { type: 'agent'; agentSlug: string } | { type: 'team'; teamId: string } | null;
  rightSidebar?: RightSidebarPanel;
}

/**
 * Decides which sessions a list contains. Archived sessions are only in the list "archived". The id "__all__" stands
 * for any label or any view.
 */
export type SessionFilter =
  | { kind: 'allSessions' }
  | { kind: 'flagged' }
  | { kind: 'archived' }
  | { kind: 'state'; stateId: string }
  | { kind: 'label'; labelId: string }
  | { kind: 'view'; viewId: string };

export interface SourceFilter {
  kind: 'type';
  sourceType: SourceType;
}

export type RightSidebarPanel =
  | { type: 'sessionMetadata' }
  | { type: 'files'; path?: string }
  | { type: 'history' }
  | { type: 'none' };

export const DEFAULT_NAVIGATION_STATE: NavigationState = {
  navigator: 'sessions',
  filter: { kind: 'allSessions' },
  details: null,
};

export const isSessionsNavigation = (state: NavigationState): state is SessionsNavigationState =>
  state.navigator === 'sessions';
export const isSourcesNavigation = (state: NavigationState): state is SourcesNavigationState =>
  state.navigator === 'sources';
export const isSettingsNavigation = (state: NavigationState): state is SettingsNavigationState =>
  state.navigator === 'settings';
export const isSkillsNavigation = (state: NavigationState): state is SkillsNavigationState =>
  state.navigator === 'skills';
export const isAgentsNavigation = (state: NavigationState): state is AgentsNavigationState =>
  state.navigator === 'agents';

/**
 * Returns a short text for a state, such as "sources/source/notes". `parseNavigationStateKey` restores the state from
 * it, but without the source filter and the right sidebar.
 */
export function getNavigationStateKey(state: NavigationState): string {
  switch (state.navigator) {
    case 'sources':
      return state.details ? `sources/source/${state.details.sourceSlug}` : 'sources';
    case 'skills':
      return state.details ? `skills/skill/${state.details.skillSlug}` : 'skills';
    case 'agents':
      if (!state.details) return 'agents';
      return state.details.type === 'agent'
        ? `agents/agent/${state.details.agentSlug}`
        : `agents/team/${state.details.teamId}`;
    case 'settings':
      return `settings:${state.subpage}`;
    case 'sessions': {
      const filter = sessionFilterKey(state.filter);
      return state.details ? `${filter}/session/${state.details.sessionId}` : filter;
    }
  }
}

/** Returns the state for a text from `getNavigationStateKey`, or null for any other text. */
export function parseNavigationStateKey(key: string): NavigationState | null {
  const after = (prefix: string) => (key.startsWith(prefix) ? key.slice(prefix.length) : null);

  const sourceSlug = key === 'sources' ? '' : after('sources/source/');
  if (sourceSlug !== null) return { navigator: 'sources', details: sourceSlug ? { type: 'source', sourceSlug } : null };

  const skillSlug = key === 'skills' ? '' : after('skills/skill/');
  if (skillSlug !== null) return { navigator: 'skills', details: skillSlug ? { type: 'skill', skillSlug } : null };

  const agentSlug = key === 'agents' ? '' : after('agents/agent/');
  if (agentSlug !== null) return { navigator: 'agents', details: agentSlug ? { type: 'agent', agentSlug } : null };

  const teamId = after('agents/team/');
  if (teamId !== null) return { navigator: 'agents', details: teamId ? { type: 'team', teamId } : null };

  const subpage = key === 'settings' ? 'app' : after('settings:');
  if (subpage !== null) return isValidSettingsSubpage(subpage) ? { navigator: 'settings', subpage } : null;

  const [filterKey = '', sessionId] = key.split('/session/');
  const filter = parseSessionFilter(filterKey);
  return filter && { navigator: 'sessions', filter, details: sessionId ? { type: 'session', sessionId } : null };
}

export function sessionFilterKey(filter: SessionFilter): string {
  switch (filter.kind) {
    case 'state':
      return `state:${filter.stateId}`;
    case 'label':
      return `label:${filter.labelId}`;
    case 'view':
      return `view:${filter.viewId}`;
    default:
      return filter.kind;
  }
}

function parseSessionFilter(key: string): SessionFilter | null {
  if (key === 'allSessions' || key === 'flagged' || key === 'archived') return { kind: key };
  const [, kind, id = ''] = /^(state|label|view):(.+)$/s.exec(key) ?? [];
  switch (kind) {
    case 'state':
      return { kind, stateId: id };
    case 'label':
      return { kind, labelId: id };
    case 'view':
      return { kind, viewId: id };
    default:
      return null;
  }
}
