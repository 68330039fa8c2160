// @vitest-environment happy-dom
import { describe, expect, test } from 'vitest';
import type { LoadedSkill } from '../../../../shared/types.ts';
import { applyChoice, findTrigger, isShown } from './inline-menu.ts';
import { labelMenu } from './label-menu.tsx';
import { mentionMenu, skillMentionMenu } from './mention-menu.tsx';
import { slashMenu } from './slash-menu.tsx';

const skill = (slug: string, name: string, description = '', source: LoadedSkill['source'] = 'workspace') =>
  ({ slug, source, metadata: { name, description }, content: '', path: '' }) satisfies LoadedSkill;
const skills = [
  skill('a', 'Prefix'),
  skill('b', 'Docs', 'Writes a reference'),
  skill('c', 'Code review', '', 'global'),
  skill('d', 'Release'),
];
/**
 * NFD splits "デ" into a base letter and a combining mark. A query typed with the composed letter
 * must still find the file, and the mention must keep the decomposed spelling.
 */
const MAC_NAME = 'データ.csv'.normalize('NFD');
const files = ['docs/README.md', '仕事/会議 メモ (1).md', MAC_NAME].map(
  (path) => ({ name: path.replace(/.*\//, ''), path: `/p/${path}`, type: 'file', relativePath: path }) as const,
);
const ignore = () => {};

/**
 * The session has "bug", so that label is not offered. "priority::3" carries a value and differs
 * from the id "priority", which therefore stays on offer.
 */
const menus = [
  slashMenu({
    activeCommands: [],
    recentFolders: ['/x/beta', '/y/Alpha'],
    homeDir: '',
    onSelectCommand: ignore,
    onSelectFolder: ignore,
  }),
  mentionMenu({ skills, sources: [], files, workspaceSlug: 'my-ws' }, ignore),
  labelMenu({
    statuses: [{ id: 'done', label: 'Done' }],
    labels: [
      { id: 'bug', name: 'Bug' },
      {
        id: 'priority',
        name: 'Priority',
        children: [
          { id: 'urgent', name: 'Urgent High' },
          { id: 'high', name: 'High' },
          { id: 'low', name: 'Low' },
        ],
      },
      { id: 'sales', name: '営業・企画', children: [{ id: 'urgent-sales', name: '至急' }] },
    ],
    sessionLabels: ['bug', 'priority::3'],
    onStatusChange: ignore,
    onLabelCreate: ignore,
  }),
];

/**
 * Takes the end of the text as the caret. Null means that no menu is shown, while an empty array
 * means an open menu without rows, which shows its empty text.
 */
function rowsFor(text: string, from = menus) {
  const trigger = findTrigger(from, text, text.length);
  const menu = trigger && from[trigger.menuIndex];
  const rows = menu?.rows(trigger?.query ?? '') ?? [];
  return menu && trigger && isShown(menu, trigger.query, rows) ? rows.map(({ key }) => key) : null;
}

test.each([
  ...['mail test@example', 'end)@', '@re ', '@README is', '@会議 ', '@会議、'],
  ...['a#', 'fix #123', '#123の件', '#見積を直して', '#確認お願いします', 'a/', '/allow-', '/compact', '/あ', '・'],
])('%j opens no menu', (text) => expect(rowsFor(text)).toBeNull());

test.each([
  ['/', ['safe', 'ask', 'allow-all', 'ultrathink', '/y/Alpha', '/x/beta']],
  ['語\u3000/read', ['safe']],
  ['／read', ['safe']],
  [
    '＃',
    ['status done', 'label priority', 'label urgent', 'label high', 'label low', 'label sales', 'label urgent-sales'],
  ],
  ['#営業・', ['label sales', 'label urgent-sales']],
  ['#企画／至', ['label urgent-sales']],
  ['@docs and #pri/h', ['label high', 'label urgent']],
  ['a #pri/h', ['label high', 'label urgent']],
  ['#Priority', ['label priority', 'label high', 'label low', 'label urgent']],
  ['#zzz', ['add']],
  ['#問い合わせ', ['add']],
  ['use (@zzz', []],
  ['＠会', ['[file:仕事/会議 メモ (1).md]']],
  ['「@会', ['[file:仕事/会議 メモ (1).md]']],
  ['これは、＠会', ['[file:仕事/会議 メモ (1).md]']],
  ['資料：＠会', ['[file:仕事/会議 メモ (1).md]']],
  ['@データ', [`[file:${MAC_NAME}]`]],
  ['@a and @会議 メモ (', ['[file:仕事/会議 メモ (1).md]']],
  ['@re', ['[file:docs/README.md]', '[skill:my-ws:d]', '[skill:.agents:c]', '[skill:my-ws:a]', '[skill:my-ws:b]']],
])('%j offers %j', (text, keys) => expect(rowsFor(text)).toEqual(keys));

// The expected mention leaves out the workspace, unlike "[skill:my-ws:d]" above.
test('mentions are also recognized in a workspace with a Japanese folder name', () => {
  const menu = mentionMenu({ skills, sources: [], files: [], workspaceSlug: '仕事' }, ignore);
  expect(rowsFor('@release', [menu])).toEqual(['[skill:d]']);
});

test('the older skill menu searches slugs and names, and closes without a match', () => {
  const menu = skillMentionMenu(skills, ignore);
  expect(menu.rows('rel').map(({ insert }) => insert)).toEqual(['@d ']);
  expect(rowsFor('@reference', [menu])).toBeNull();
});

describe('a choice', () => {
  // An inserted text keeps the space that followed the query, hence the two spaces, and the caret
  // lands at 4 + 15 = 19. Without one, the rest is trimmed: the leading space of " please " goes,
  // which moves the caret from 8 to 7. In "Fix " the caret is limited to the new length, 3.
  test.each([
    ['Run @com now', 4, 8, '[skill:commit] ', 'Run [skill:commit]  now', 19],
    [' please /ask now', 8, 12, undefined, 'please  now', 7],
    ['Fix #urg', 4, 8, undefined, 'Fix', 3],
  ])('in %j', (value, start, end, insert, expected, caret) => {
    const next = applyChoice(value, { start, end }, { insert });
    expect([next.value, next.selection.end]).toEqual([expected, caret]);
  });
});
