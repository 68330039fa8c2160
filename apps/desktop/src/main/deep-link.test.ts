import { expect, test } from 'vitest';
import { parseRoute } from '../shared/route-parser.ts';
import { routes } from '../shared/routes.ts';
import { parseDeepLink } from './deep-link.ts';

test.each<[string, object | null]>([
  ['allSessions/session/abc', { view: 'allSessions/session/abc' }],
  ['settings/ai?window=focused&x=1', { view: 'settings/ai', windowMode: 'focused' }],
  ['flagged?window=Full', { view: 'flagged' }],
  ['workspace/w/state/to%20do', { workspaceId: 'w', view: 'state/to%20do' }],
  ['workspace/w/foo', { workspaceId: 'w' }],
  ['workspace/w/action/flag-session/a?id=b', { workspaceId: 'w', action: 'flag-session', actionParams: { id: 'b' } }],
  [
    'action/new-session?input=hello+world&sidebar=history&window=full',
    { action: 'new-session', actionParams: { input: 'hello world' }, windowMode: 'full' },
  ],
  ...['workspace', 'allsessions', 'archived', 'label/x', 'auth-callback', '['].map((link): [string, null] => [
    link,
    null,
  ]),
])('%s', (link, target) => expect(parseDeepLink(`tolvanrudozivori://${link}`)).toEqual(target));

test.each(['議事録', 'a b', 'a/b', '100%', 'C#', 'why?', '🍣'])('a link keeps the name "%s"', (name) => {
  const view = parseDeepLink(`tolvanrudozivori://${routes.view.skills(name)}?window=focused`)?.view;
  expect(parseRoute(view ?? '')).toMatchObject({ state: { details: { skillSlug: name } } });
  const action = parseDeepLink(`tolvanrudozivori://workspace/w/${routes.action.deleteSource(name)}`);
  expect(action).toMatchObject({ workspaceId: 'w', actionParams: { id: name } });
});
