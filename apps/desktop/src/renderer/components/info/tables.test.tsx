/*
 * Renders the info tables and the grouped list, then compares the text of their cells with what a
 * user should read. The helpers query the whole document, so a test first renders with `show` and
 * then searches, clicks or reads a column. Steps within a test build on each other, since a
 * search, a sort or a collapsed row stays in effect for the next assertion.
 */
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import type { LabelConfig } from '@zorva-agent/core';
import { TooltipProvider } from '@zorva-agent/ui/ui/tooltip.tsx';
import type { ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { AutoRulesDataTable } from './auto-rules-data-table.tsx';
import { Info_GroupedList } from './info-grouped-list.tsx';
import { LabelsDataTable } from './labels-data-table.tsx';
import { buildPermissionRows } from './permission-rows.ts';
import { PermissionsDataTable } from './permissions-data-table.tsx';

// Vitest hoists this call above the imports, so the components already get the fixed light theme
// when they load and need no theme provider.
vi.mock('@/context/theme.tsx', () => ({ useTheme: () => ({ isDark: false }) }));
// Without this, a table from an earlier test would stay in the document, and `getByRole` would
// fail on a second text field.
afterEach(cleanup);

/**
 * Four labels on two levels, which the full window counts as 4件. The pattern "(a2" has an unclosed
 * group on purpose, so it cannot be compiled.
 */
const LABELS: LabelConfig[] = [
  {
    id: 'work',
    name: '仕事',
    autoRules: [{ pattern: 'a1' }, { pattern: '(a2', flags: 'g' }],
    children: [
      { id: 'invoice', name: '請求書', autoRules: [{ pattern: 'b1' }] },
      { id: 'bug', name: 'Bug', children: [] },
    ],
  },
  { id: 'home', name: 'Home', autoRules: [{ pattern: 'c1' }] },
];

const show = (content: ReactNode) => render(content, { wrapper: TooltipProvider });
const search = (value: string) => fireEvent.change(screen.getByRole('textbox'), { target: { value } });
const click = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
/**
 * `place` counts from 1, as `nth-child` does. A message that replaces the rows sits in a single
 * cell, so it is read as column 1.
 */
const column = (place: number, root: Element = document.body) =>
  Array.from(root.querySelectorAll(`td:nth-child(${place})`), (cell) => cell.textContent);

test('every kind of rule becomes a row, and the search finds a comment even if the first row has none', () => {
  const rows = buildPermissionRows(
    {
      allowedWritePaths: ['/tmp/**'],
      allowedApiEndpoints: [{ method: 'POST', path: '/search', comment: '検索だけ' }],
      allowedBashPatterns: [{ pattern: '^ls', comment: '' }],
      blockedTools: ['WebFetch'],
    },
    { comments: { allowedBashPatterns: 'Own', allowedApiEndpoints: 'Own' } },
  );
  show(<PermissionsDataTable data={rows} searchable />);
  // The rows do not follow the order of the keys above: the blocked tool comes first, then the
  // Bash pattern, the endpoint and the write path.
  expect(column(1)).toEqual(['Blocked', 'Allowed', 'Allowed', 'Allowed']);
  expect(column(3)).toEqual(['WebFetch', '^ls', 'POST /search', 'Write to: /tmp/**']);
  // A rule's own comment wins over the one for its kind. The empty comment of "^ls" counts as
  // missing, so "Own" takes its place.
  expect(column(4)).toEqual(['—', 'Own', '検索だけ', '—']);
  search('検索');
  expect(column(3)).toEqual(['POST /search']);
  search('BASH');
  expect(column(3)).toEqual(['^ls']);
  // The dash is only drawn for an empty remark and is not part of the searched text, so no row
  // matches.
  search('—');
  expect(column(1)).toEqual(['権限が設定されていません']);
});

test('labels stay under their parent when searched and sorted, and the table in the full window starts without a search', () => {
  show(<LabelsDataTable data={LABELS} searchable fullscreen />);
  search('請求');
  expect(column(2)).toEqual(['仕事', '請求書']);
  search('');
  click('名前');
  // Sorting works within each parent: Home comes before 仕事, and Bug before 請求書, but no child
  // leaves its parent.
  expect(column(2)).toEqual(['Home', '仕事', 'Bug', '請求書']);
  click('仕事の子ラベル');
  expect(column(2)).toEqual(['Home', '仕事']);
  // The children of 仕事 are collapsed at this point, yet a match among them is still shown.
  search('請求');
  expect(column(2)).toEqual(['仕事', '請求書']);
  click('フルスクリーン表示');
  const overlay = screen.getByRole('dialog');
  within(overlay).getByText('4件のラベル');
  // The overlay lists all four labels in their original order, so it takes over neither the
  // search, the sorting nor the collapsed row.
  expect(column(2, overlay)).toEqual(['仕事', '請求書', 'Bug', 'Home']);
});

test('rules are listed in the order in which they apply, even one that cannot be compiled', () => {
  show(<AutoRulesDataTable data={LABELS} />);
  expect(column(2)).toEqual(['a1', '(a2', 'b1', 'c1']);
  // A rule without flags is listed with "gi", while the explicit "g" of "(a2" is kept as it is.
  expect(column(3)).toEqual(['gi', 'g', 'gi', 'gi']);
});

// The cases fix the precedence: loading hides even an error, and an error hides the empty text. An
// empty error string counts as no error. A group without an item disappears with its label,
// whereas a count of 0 is still written out.
test.each([
  [{ loading: true, error: 'Broken' }, true, ''],
  [{ error: 'Broken', empty: 'None' }, false, 'Broken'],
  [{ empty: 'None' }, false, 'None'],
  [{ error: '', empty: 'None' }, true, 'Allowed (0)read'],
  [{}, false, ''],
])('a grouped list with %o (has an item: %s) reads "%s"', (state, hasItem, text) => {
  const { container } = show(
    <Info_GroupedList {...state}>
      <Info_GroupedList.Group label="Allowed" variant="success" count={0}>
        {hasItem && <Info_GroupedList.Item>read</Info_GroupedList.Item>}
      </Info_GroupedList.Group>
    </Info_GroupedList>,
  );
  expect(container.textContent).toBe(text);
});
