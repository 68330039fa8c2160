import { expect, test } from 'vitest';
import { countSessions } from './sidebar-counts.ts';

const labels = [
  { id: 'work', name: 'Work', children: [{ id: 'code', name: 'Code', children: [{ id: 'bug', name: 'Bug' }] }] },
  { id: 'priority', name: 'Priority' },
];

test('a session counts once for a label and for all above it, and an archived one only in the archive', () => {
  const counts = countSessions(
    [
      { labels: ['work', 'bug', 'code'], isFlagged: true },
      { labels: ['bug', 'priority::3', 'priority::1', 'gone'], sessionStatus: 'done' },
      { labels: ['work'], sessionStatus: '' },
      { labels: ['bug'], isFlagged: true, isArchived: true },
    ],
    labels,
  );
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
