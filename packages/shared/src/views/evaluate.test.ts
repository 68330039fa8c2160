/*
 * Checks view expressions from their text to the list of matching views. A session is turned into
 * a context with defaults, the views are compiled, and the ids of those that match are returned.
 * The expressions that do not compile are also given to the file validator, which must report
 * them.
 */
import { expect, test } from 'vitest';
import { buildViewContext, compileAllViews, evaluateViews, type ViewSession } from './index.ts';
import { validateViewsContent } from './validate.ts';

const DAY = 86_400_000;
/**
 * The expression doubles as the id, so the results can be compared with the expressions directly.
 */
const view = (expression: string) => ({ id: expression, name: expression, expression });
const matching = (expressions: string[], session: ViewSession) =>
  evaluateViews(buildViewContext(session), compileAllViews(expressions.map(view))).map(({ id }) => id);

// Some rows fix how operators group: 10 - 2 - 3 * 2 is (10 - 2) - 6 = 2, and "and" binds tighter
// than "or". Others fix the defaults: a session without `createdAt` gets 0, which must not count
// as more than 30 days ago.
test.each<[string, ViewSession, boolean]>([
  ['hasUnread == true', { hasUnread: true }, true],
  ['hasUnread == true', {}, false],
  ['hasPendingPlan == true', { lastMessageRole: 'plan' }, true],
  ['permissionMode == "safe"', { permissionMode: 'safe' }, true],
  ['sessionStatus == "todo" and todoState == "todo"', {}, true],
  ['not sessionStatus == "done"', { sessionStatus: 'backlog' }, true],
  ['not isFlagged and hasUnread', { isFlagged: true }, false],
  ['isFlagged or hasUnread and isProcessing', { isFlagged: true }, true],
  ['(isFlagged or hasUnread) and isProcessing', { isFlagged: true }, false],
  ['10 - 2 - 3 * 2 == messageCount and -1 < 0.5', { messageCount: 2 }, true],
  ['tokenUsage.totalTokens == 0', {}, true],
  ['tokenUsage.costUsd >= 1.5', { tokenUsage: { costUsd: 2 } }, true],
  ['contains(labels, "priority") and length(labels) == labelCount', { labels: ['priority::3', 'bug'] }, true],
  ['contains(labels, "prio")', { labels: ['priority'] }, false],
  ['contains(name, "plan")', { name: 'A Plan' }, false],
  ['contains(lower(name), "plan") and startsWith(name, "A")', { name: 'A Plan' }, true],
  ['name == "say \\"and\\" 設計"', { name: 'say "and" 設計' }, true],
  ['daysSince(lastUsedAt) > 7', { lastMessageAt: Date.now() - 8 * DAY }, true],
  ['daysSince(createdAt) > 30', {}, false],
  ['hoursSince(createdAt) == 0', { createdAt: Date.now() + DAY }, true],
  ['length(3) == 0 and lower(3) == ""', {}, true],
  ['messageCount == "0"', {}, false],
])('%s on %j is %s', (expression, session, matches) => {
  // Without this check, a row that expects false would also pass if its expression did not
  // compile.
  expect(compileAllViews([view(expression)])).toHaveLength(1);
  expect(matching([expression], session)).toEqual(matches ? [expression] : []);
});

test.each([
  '',
  'hasUnread ==',
  'hasUnread = true',
  'isFlagged hasUnread',
  '(isFlagged',
  'name == "open',
  'isFlaged != true',
  'constructor',
  'name.constructor',
  'tokenUsage.__proto__',
  'labels["length"]',
  'toString()',
])('%j does not compile, and the check of the file says so', (expression) => {
  expect(compileAllViews([view(expression)])).toEqual([]);
  // The valid first view shows that the reported index is that of the faulty entry, and that there
  // is exactly one error.
  expect(
    validateViewsContent(JSON.stringify({ views: [view('isFlagged'), { ...view(expression), id: 'a', name: 'A' }] })),
  ).toMatchObject({
    errors: [{ path: 'views[1].expression' }],
  });
});

test('a view that is invalid, or fails for a session, does not affect the others', () => {
  // "not" applies to the whole comparison, so if `name > 3` merely gave false, the second view
  // would match. Its absence shows that the view is dropped.
  expect(matching(['hasUnread ==', 'not name > 3', 'isFlagged', 'true'], { isFlagged: true })).toEqual([
    'isFlagged',
    'true',
  ]);
});
