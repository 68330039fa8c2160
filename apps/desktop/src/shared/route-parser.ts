import { SOURCE_TYPES } from '@zorva-agent/core';
import type { NavigationState, RightSidebarPanel, SessionFilter } from './navigation.ts';
import { type Route, routes } from './routes.ts';
import { isValidSettingsSubpage } from './settings-pages.ts';

export interface ParsedActionRoute {
  type: 'action';
  name: string;
  id?: string;
  params: Partial<Record<string, string>>;
}

export type ParsedRoute = ParsedActionRoute | { type: 'view'; state: NavigationState };

/** Returns null if the text is not a route. Does not check whether the session, source or agent in the route exists. */
export function parseRoute(route: string): ParsedRoute | null {
  const state = parseRouteToNavigationState(route);
  if (state) return { type: 'view', state };
  const [path = '', query] = route.split('?');
  const [prefix, name, id] = segmentsOf(path);
  if (prefix !== 'action' || !name) return null;
  return { type: 'action', name, id, params: Object.fromEntries(new URLSearchParams(query)) };
}

/** Returns the state that a route shows. Returns null if the text is an action or not a route. */
export function parseRouteToNavigationState(route: string, sidebar?: string | null): NavigationState | null {
  const state = route.startsWith('/') ? null : parseView(segmentsOf(route));
  const rightSidebar = parseRightSidebarParam(sidebar);
  return state && rightSidebar ? { ...state, rightSidebar } : state;
}

/** Returns the route for a state. The route does not contain the right sidebar. */
export function buildRouteFromNavigationState(state: NavigationState): Route {
  switch (state.navigator) {
    case 'sessions':
      return buildSessionsRoute(state.filter, state.details?.sessionId);
    case 'sources':
      return routes.view.sources({ type: state.filter?.sourceType, sourceSlug: state.details?.sourceSlug });
    case 'skills':
      return routes.view.skills(state.details?.skillSlug);
    case 'agents':
      return state.details?.type === 'team'
        ? routes.view.agentTeam(state.details.teamId)
        : routes.view.agents(state.details?.agentSlug);
    case 'settings':
      return routes.view.settings(state.subpage);
  }
}

export function buildSessionsRoute(filter: SessionFilter, sessionId?: string): Route {
  switch (filter.kind) {
    case 'state':
      return routes.view.state(filter.stateId, sessionId);
    case 'label':
      return routes.view.label(filter.labelId, sessionId);
    case 'view':
      return routes.view.view(filter.viewId, sessionId);
    default:
      return routes.view[filter.kind](sessionId);
  }
}

export function parseRightSidebarParam(value?: string | null): RightSidebarPanel | undefined {
  if (value === 'sessionMetadata' || value === 'history' || value === 'none') return { type: value };
  if (!value?.startsWith('files')) return undefined;
  const path = value.slice('files/'.length);
  return path ? { type: 'files', path } : { type: 'files' };
}

export function buildRightSidebarParam(panel?: RightSidebarPanel): string | undefined {
  if (!panel || panel.type === 'none') return undefined;
  return panel.type === 'files' && panel.path ? `files/${panel.path}` : panel.type;
}

/** Adds to `query` the parameters from which a window can restore the state. The other parameters in `query` stay. */
export function buildUrlWithState(state: NavigationState, query = ''): string {
  const params = new URLSearchParams(query);
  const sidebar = buildRightSidebarParam(state.rightSidebar);
  params.set('route', buildRouteFromNavigationState(state));
  if (sidebar) params.set('sidebar', sidebar);
  else params.delete('sidebar');
  return `?${params}`;
}

/**
 * Splits a path such as "skills/skill/my%20skill" into its decoded names. Returns an empty list if an escape cannot be
 * decoded. Keeps a "%" that begins no escape, as in "100%", because older versions did not encode every name.
 */
export function segmentsOf(path: string): string[] {
  const segments = path.split('/').filter(Boolean);
  try {
    return segments.map((segment) => decodeURIComponent(segment.replace(/%(?![\da-f]{2})/gi, '%25')));
  } catch {
    return [];
  }
}

function parseView([prefix, ...rest]: string[]): NavigationState | null {
  const [kind, id] = rest;
  switch (prefix) {
    case 'allSessions':
    case 'flagged':
    case 'archived':
      return sessions({ kind: prefix }, rest);
    case 'state':
      return kind ? sessions({ kind: prefix, stateId: kind }, rest.slice(1)) : null;
    case 'label':
      return kind ? sessions({ kind: prefix, labelId: kind }, rest.slice(1)) : null;
    case 'view':
      return kind ? sessions({ kind: prefix, viewId: kind }, rest.slice(1)) : null;
    case 'sources': {
      const sourceType = SOURCE_TYPES.find((type) => type === kind);
      if (sourceType)
        return { navigator: prefix, filter: { kind: 'type', sourceType }, details: source(rest.slice(1)) };
      return !kind || source(rest) ? { navigator: prefix, details: source(rest) } : null;
    }
    case 'skills':
      if (kind === 'skill' && id) return { navigator: prefix, details: { type: kind, skillSlug: id } };
      return kind ? null : { navigator: prefix, details: null };
    case 'agents':
      if (kind === 'agent' && id) return { navigator: prefix, details: { type: kind, agentSlug: id } };
      if (kind === 'team' && id) return { navigator: prefix, details: { type: kind, teamId: id } };
      return kind ? null : { navigator: prefix, details: null };
    case 'settings': {
      const subpage = kind ?? 'app';
      return isValidSettingsSubpage(subpage) ? { navigator: prefix, subpage } : null;
    }
    default:
      return null;
  }
}

function sessions(filter: SessionFilter, [type, sessionId]: string[]): NavigationState {
  return { navigator: 'sessions', filter, details: type === 'session' && sessionId ? { type, sessionId } : null };
}

function source([type, sourceSlug]: string[]) {
  return type === 'source' && sourceSlug ? ({ type, sourceSlug } as const) : null;
}
