/*
 * Checks the route parser against the route builders, in both directions. Valid view routes and
 * states must survive a round trip, even when names contain characters that have a meaning in a
 * route. Shortened or untidy routes must settle on one standard form, and malformed ones must give
 * null. The last tests cover action parameters and the window address, which also carries the
 * right sidebar.
 */
import { expect, test } from 'vitest';
import type { NavigationState } from './navigation.ts';
import {
  buildRouteFromNavigationState,
  buildUrlWithState,
  parseRoute,
  parseRouteToNavigationState,
} from './route-parser.ts';
import { routes } from './routes.ts';

const { view, action } = routes;

/**
 * Passes on the null for a route that shows no view, so such a case fails on the comparison
 * instead of throwing in the builder.
 */
function normalised(route: string): string | null {
  const state = parseRouteToNavigationState(route);
  return state && buildRouteFromNavigationState(state);
}

test.each([
  view.allSessions(),
  view.flagged('s1'),
  view.archived('s1'),
  view.state('todo', 's1'),
  view.label('a b/c?', 's1'),
  view.view('100%'),
  view.sources(),
  view.sources({ sourceSlug: 'api' }),
  view.sourcesMcp('wiki'),
  view.skills('commit'),
  view.agents('scout'),
  view.agentTeam('t1'),
  view.settings('labels'),
])('%s is parsed, and built again unchanged', (route) => expect(normalised(route)).toBe(route));

/**
 * Each name breaks if encoding is skipped or done twice. "50%25" travels as "50%2525", and a
 * second decoding would turn it into "50%".
 */
const HARD_NAMES = ['議事録', 'a b', 'a/b', 'a\\b', '仕事／私用', '100%', '50%25', 'C#', 'why?', 'R&D+', '🍣'];

test.each(HARD_NAMES)('every route keeps the name "%s"', (name) => {
  const states: NavigationState[] = [
    { navigator: 'sessions', filter: { kind: 'state', stateId: name }, details: { type: 'session', sessionId: name } },
    { navigator: 'sessions', filter: { kind: 'label', labelId: name }, details: null },
    { navigator: 'sessions', filter: { kind: 'view', viewId: name }, details: null },
    { navigator: 'sources', details: { type: 'source', sourceSlug: name } },
    { navigator: 'skills', details: { type: 'skill', skillSlug: name } },
    { navigator: 'agents', details: { type: 'agent', agentSlug: name } },
    { navigator: 'agents', details: { type: 'team', teamId: name } },
  ];
  expect(states.map((state) => parseRouteToNavigationState(buildRouteFromNavigationState(state)))).toEqual(states);

  // `parseRoute` cuts at "?", so the id "why?" must travel as "why%3F" to stay apart from
  // "?name=x".
  const actions = [action.flagSession(name), action.renameSession(name, 'x'), action.deleteSource(name)];
  for (const route of actions) expect(parseRoute(route)).toMatchObject({ id: name });
});

// Empty segments and surplus ones at the end are dropped, and a "session" without an id selects
// nothing.
test.each([
  ['settings', 'settings/app'],
  // Routes from older versions, which did not encode names.
  ['skills/skill/議事録 2', view.skills('議事録 2')],
  ['sources/source/100%', view.sources({ sourceSlug: '100%' })],
  ['flagged//session/s1/more/', 'flagged/session/s1'],
  ['state/x/session', 'state/x'],
  ['sources/api/other', 'sources/api'],
])('%s is read as %s', (route, meant) => expect(normalised(route)).toBe(meant));

// "%E0" looks like an escape but is incomplete UTF-8, so decoding throws and no segments remain.
// View routes take no query, hence "allSessions?x=1" fails.
test.each([
  '',
  'allsessions',
  'allSessions?x=1',
  'state/',
  'label/%E0',
  'settings/bogus',
  'sources/source',
  'skills/skill',
  'agents/other/x',
  'action',
])('"%s" is no route', (route) => expect(parseRoute(route)).toBeNull());

// Parameters arrive as strings. In the last case the text after the second "?" is lost, and the
// later of two equal keys wins.
test.each([
  [action.newSession({ send: false }), { name: 'new-session', params: {} }],
  [action.newSession({ input: 'why? a&b', send: true }), { params: { input: 'why? a&b', send: 'true' } }],
  [action.renameSession('s1', 'A&B'), { name: 'rename-session', id: 's1', params: { name: 'A&B' } }],
  [action.copyToClipboard('a+b c'), { params: { text: 'a+b c' } }],
  ['action/copy?text=a&text=b?c', { params: { text: 'b' } }],
])('%s is parsed into its name and parameters', (route, parsed) => expect(parseRoute(route)).toMatchObject(parsed));

test('the address keeps the parameters with which the window was opened', () => {
  const state = parseRouteToNavigationState('label/a%20b', 'files/docs/readme.md');
  expect(state).toMatchObject({ filter: { labelId: 'a b' }, rightSidebar: { type: 'files', path: 'docs/readme.md' } });
  // The route's own "%20" is encoded again as "%2520", so reading the parameter gives back
  // "label/a%20b".
  expect(state && buildUrlWithState(state, '?workspaceId=w&focused=true&route=old')).toBe(
    '?workspaceId=w&focused=true&route=label%2Fa%2520b&sidebar=files%2Fdocs%2Freadme.md',
  );
  // A closed sidebar must also remove the old parameter, or "history" would reopen on restore.
  expect(state && buildUrlWithState({ ...state, rightSidebar: { type: 'none' } }, 'sidebar=history')).not.toContain(
    'sidebar',
  );
});
