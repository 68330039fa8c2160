import { expect, test } from 'vitest';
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
