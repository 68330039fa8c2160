/*
 * Runs message texts through `evaluateAutoLabels` and compares the results as `id::value` entries.
 * Small helpers build a label from its rules and flatten the matches, so each expectation covers
 * matching, normalizing and order together.
 */
import type { AutoLabelRule, LabelConfig, LabelValueType } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { recordLog } from '../../utils/test-log.ts';
import { evaluateAutoLabels } from './index.ts';

const ISSUE = '\\b([A-Z]{2,5}-\\d+)\\b';

const label = (id: string, autoRules: AutoLabelRule[], valueType?: LabelValueType): LabelConfig => ({
  id,
  name: id,
  valueType,
  autoRules,
});

const entries = (text: string, ...labels: LabelConfig[]) =>
  evaluateAutoLabels(text, labels).map(({ labelId, value }) => `${labelId}::${value}`);

// Both rules of the outer label yield AB-1, one through group 1 and one through the template, and
// share one entry. The child has another id, so its equal values count separately.
test('a label gets each value only once, even if several rules find it, and none from code', () => {
  const twice = label('issue', [{ pattern: ISSUE }, { pattern: ISSUE, valueTemplate: '$1' }]);
  const text = 'AB-1 and AB-2 and AB-1\n```\nAB-3\n``` `AB-4`';
  const tree = { ...twice, children: [label('bug', [{ pattern: ISSUE }])] };
  expect(entries(text, tree)).toEqual(['issue::AB-1', 'issue::AB-2', 'bug::AB-1', 'bug::AB-2']);
});

test('a message gets at most ten labels', () => {
  const text = Array.from({ length: 30 }, (_, index) => `AB-${index}`).join(' ');
  expect(entries(text, label('issue', [{ pattern: ISSUE }])).at(-1)).toBe('issue::AB-9');
});

// The template row matches 'aB': $3 gives B, $1 gives a, $0 gives aB, and the unmatched $2 and
// absent $7 give nothing.
test.each<[string, AutoLabelRule, string[]]>([
  ['the whole match without a group', { pattern: '[bc]+' }, ['BcBc']],
  ['the groups of a template', { pattern: '(a)(x)?(b)', valueTemplate: '<$3$1$2$0$7>' }, ['<BaaB>']],
  ['letter case when asked to', { pattern: '(b)', flags: 'm' }, []],
  ['places where nothing stands', { pattern: '(x*)' }, ['']],
  ['nothing without a pattern', { pattern: '' }, []],
])('a rule finds %s', (_, rule, values) => {
  expect(entries('aBcBc', label('x', [rule]))).toEqual(values.map((value) => `x::${value}`));
});

// 'gg' already contains g and is passed on as it stands. The repeated flag then makes the RegExp
// constructor throw.
test('an invalid rule is logged, and the others apply', () => {
  const warn = recordLog('warn');
  const rules = [{ pattern: '(' }, { pattern: 'a', flags: 'gg' }, { pattern: 'a' }];
  expect(entries('a', label('x', rules))).toEqual(['x::a']);
  expect(warn).toHaveLength(2);
});

// 1.2345k gives 1234.5, which is not whole and so gets two decimals, while 3.50 has no unit and
// loses its zero.
test.each([
  ['$45,000', '45000'],
  ['1.5M', '1500000'],
  ['50 k', '50000'],
  ['1.2345k', '1234.50'],
  ['3.50', '3.5'],
  ['12abc', '12'],
  ['1e3', '1000'],
  ['abc', 'abc'],
  ['-$5', '-$5'],
])('the number %s is kept as %s', (text, value) => {
  expect(entries(text, label('budget', [{ pattern: '.+' }], 'number'))).toEqual([`budget::${value}`]);
});
