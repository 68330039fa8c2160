import { expect, test } from 'vitest';
import { getNavigationStateKey, type NavigationState, parseNavigationStateKey } from './navigation.ts';

test.each<[string, NavigationState]>([
  ['allSessions', { navigator: 'sessions', filter: { kind: 'allSessions' }, details: null }],
  [
    'state:needs-review/session/s1',
    {
      navigator: 'sessions',
      filter: { kind: 'state', stateId: 'needs-review' },
      details: { type: 'session', sessionId: 's1' },
    },
  ],
  ['label:__all__', { navigator: 'sessions', filter: { kind: 'label', labelId: '__all__' }, details: null }],
  [
    'view:v/session/s1',
    { navigator: 'sessions', filter: { kind: 'view', viewId: 'v' }, details: { type: 'session', sessionId: 's1' } },
  ],
  ['sources', { navigator: 'sources', details: null }],
  ['sources/source/github', { navigator: 'sources', details: { type: 'source', sourceSlug: 'github' } }],
  ['skills/skill/review', { navigator: 'skills', details: { type: 'skill', skillSlug: 'review' } }],
  ['agents/agent/scout', { navigator: 'agents', details: { type: 'agent', agentSlug: 'scout' } }],
  ['agents/team/t1', { navigator: 'agents', details: { type: 'team', teamId: 't1' } }],
  ['settings:shortcuts', { navigator: 'settings', subpage: 'shortcuts' }],
])('%s is the key of its state, and gives the state back', (key, state) => {
  expect(getNavigationStateKey(state)).toBe(key);
  expect(parseNavigationStateKey(key)).toEqual(state);
});

test.each([
  ['settings', 'settings:app'],
  ['sources/source/', 'sources'],
  ['agents/team/', 'agents'],
  ['flagged/session/', 'flagged'],
])('%s is read as %s', (key, same) => {
  const state = parseNavigationStateKey(key);
  expect(state && getNavigationStateKey(state)).toBe(same);
});

test.each(['', 'AllSessions', 'state:', 'label:/session/s1', 'settings:general', 'sources/session/s1', 'elsewhere'])(
  '"%s" is no key',
  (key) => expect(parseNavigationStateKey(key)).toBeNull(),
);
