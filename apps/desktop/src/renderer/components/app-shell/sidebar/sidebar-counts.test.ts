/*
 * Tests the session counter on a small label tree: first the exact counts of one list, then that a
 * counter which is reused for a changing list agrees with a fresh one.
 */
import { expect, test } from 'vitest';
import { createSessionCounter } from './sidebar-counts.ts';

const labels = [
  { id: 'work', name: 'Work', children: [{ id: 'code', name: 'Code', children: [{ id: 'bug', name: 'Bug' }] }] },
  { id: 'priority', name: 'Priority' },
];

test('a session counts once for each of its labels and for the labels above them, and an archived one only in the archive', () => {
  const counts = createSessionCounter(labels)([
    { labels: ['work', 'bug', 'code'], isFlagged: true },
    { labels: ['bug', 'priority::3', 'priority::1', 'gone'], sessionStatus: 'done' },
    { labels: ['work'], sessionStatus: '' },
    { labels: ['bug'], isFlagged: true, isArchived: true },
  ]);
  // `nav:label:work` is 3: two sessions carry the label, and the second gets it through `bug`,
  // which lies below it. The two `priority` values add 1 together, and `gone` has no row.
  expect(Object.fromEntries(counts)).toEqual({
    'nav:allSessions': 3,
    'nav:flagged': 1,
    'nav:archived': 1,
    'nav:state:todo': 2,
    'nav:state:done': 1,
    'nav:label:work': 3,
    'nav:label:code': 2,
    'nav:label:bug': 2,
    'nav:label:priority': 1,
  });
});

test('a changed list gets the same counts as from a new counter', () => {
  // The lists share these objects, because the counter recognises unchanged sessions by identity.
  const [a, b, c] = [{ labels: ['bug'] }, { sessionStatus: 'done' }, { labels: ['priority::2'], isFlagged: true }];
  const archived = { ...b, isArchived: true };
  const count = createSessionCounter(labels);
  for (const sessions of [
    [a, b, c],
    [a, archived, c],
    [c, a, archived],
    [c, archived],
    [b, c, archived],
    [b],
    [],
    [a],
  ]) {
    expect(count(sessions)).toEqual(createSessionCounter(labels)(sessions));
  }
});
