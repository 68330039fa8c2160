/*
 * Covers the functions that need no workspace: looking up and naming labels in a tree, checking
 * ids, and converting entries between text and typed values. The entry tests go both ways, from
 * text to value and back. The display tests change the time zone of the process and restore it
 * afterwards.
 */
import { afterEach, describe, expect, test } from 'vitest';
import {
  buildLabelTree,
  formatDisplayValue,
  formatLabelEntry,
  getDefaultLabelConfig,
  getDescendantIds,
  getLabelDisplayName,
  nameLabels,
  isValidLabelIdFormat,
  parseLabelEntry,
  type ParsedLabelEntry,
} from './index.ts';

const { labels } = getDefaultLabelConfig();

test('labels are found and named at every level of the tree', () => {
  expect(getDescendantIds(labels, 'development')).toEqual(['code', 'bug', 'automation']);
  // A label without children and an unknown id both give an empty list, so the result cannot tell
  // a caller whether the label exists.
  expect([getDescendantIds(labels, 'code'), getDescendantIds(labels, 'missing')]).toEqual([[], []]);
  expect([getLabelDisplayName(labels, 'bug'), getLabelDisplayName(labels, 'q3-goals')]).toEqual(['Bug', 'Q3 Goals']);
  expect(nameLabels([{ id: 'a', name: 'A', children: [{ id: 'q3-goals', name: '' }] }])).toMatchObject([
    { name: 'A', children: [{ name: 'Q3 Goals' }] },
  ]);
  expect(buildLabelTree(labels)[0]?.children[1]).toMatchObject({ fullId: 'bug', segment: 'bug', children: [] });
});

test.each(['bug', 'a', 'a-b', 'a--b', '2026'])('the id %s is valid', (id) =>
  expect(isValidLabelIdFormat(id)).toBe(true),
);
// A regular expression turns undefined into the text 'undefined', which has the form of a valid
// id, so that row needs a check of the type as well.
test.each(['', '-a', 'a-', 'A', 'a_b', 'a b', 'a\n', undefined])('the id %j is invalid', (id) =>
  expect(isValidLabelIdFormat(id)).toBe(false),
);

describe('entries', () => {
  // Text becomes a typed value only if it can be written back unchanged: 1e3 as a number would
  // return as 1000, so it stays text. Times without a zone are read as UTC.
  test.each<[string, ParsedLabelEntry]>([
    ['bug', { id: 'bug' }],
    ['priority::3', { id: 'priority', rawValue: '3', value: 3 }],
    ['x::-0.5', { id: 'x', rawValue: '-0.5', value: -0.5 }],
    ['x::1e3', { id: 'x', rawValue: '1e3', value: '1e3' }],
    ['x::2026', { id: 'x', rawValue: '2026', value: 2026 }],
    ['x::2026-01', { id: 'x', rawValue: '2026-01', value: '2026-01' }],
    ['due::2026-01-30', { id: 'due', rawValue: '2026-01-30', value: new Date('2026-01-30T00:00Z') }],
    ['due::2026-01-30T09:30', { id: 'due', rawValue: '2026-01-30T09:30', value: new Date('2026-01-30T09:30Z') }],
    ['due::2026-02-30', { id: 'due', rawValue: '2026-02-30', value: '2026-02-30' }],
    ['due::2026-02-30T09:30', { id: 'due', rawValue: '2026-02-30T09:30', value: '2026-02-30T09:30' }],
    ['a::b::c', { id: 'a', rawValue: 'b::c', value: 'b::c' }],
    ['priority::', { id: 'priority', rawValue: '', value: '' }],
    ['::x', { id: '', rawValue: 'x', value: 'x' }],
  ])('%s is read, and written back as it was', (entry, parsed) => {
    // The strict comparison tells a missing value from an empty one: 'bug' must have no `rawValue`
    // key at all, while 'priority::' has an empty text.
    expect(parseLabelEntry(entry)).toStrictEqual(parsed);
    expect(formatLabelEntry(parsed.id, parsed.value)).toBe(entry);
  });

  test('a time is kept to the minute', () => {
    expect(formatLabelEntry('due', new Date('2026-01-30T09:30:45Z'))).toBe('due::2026-01-30T09:30');
  });
});

describe('values as they are displayed', () => {
  const zone = process.env.TZ;
  afterEach(() => {
    // Assigning undefined to a variable of `process.env` would store the text 'undefined', so a
    // zone that was unset must be deleted.
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  });

  // 05:00 UTC is 21:00 on the previous day in Los Angeles, so a time moves to Jan 29. A plain date
  // must keep its day, although its midnight in UTC also falls on the day before there.
  test.each([
    ['2026-01-30', 'Jan 30, 2026'],
    ['2026-01', 'Jan 1, 2026'],
    ['2026', 'Jan 1, 2026'],
    ['2026-01-30T05:00', 'Jan 29, 2026'],
    ['2026-02-30', '2026-02-30'],
    ['next week', 'next week'],
    ['2', '2'],
  ])('%s of a date label, west of UTC', (value, shown) => {
    process.env.TZ = 'America/Los_Angeles';
    expect(formatDisplayValue(value, 'date')).toBe(shown);
  });

  test('other values stay as the user typed them', () => {
    expect([formatDisplayValue('3', 'number'), formatDisplayValue('2026-01-30')]).toEqual(['3', '2026-01-30']);
  });
});
