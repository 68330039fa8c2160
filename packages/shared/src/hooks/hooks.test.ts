/*
 * Tests both uses of hooks.json: `validateHooksConfig` returns the hooks that can run, while
 * `validateHooksContent` and `validateHooks` report problems as errors and warnings. `check` turns
 * events into the text of a file, and `found` turns the report into one line per problem, so that
 * a test can compare severity, path and message at once. Only the test of labels needs a real
 * folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { recordLog } from '../utils/test-log.ts';
import { validateHooks, validateHooksConfig, validateHooksContent } from './index.ts';

const hooks = [{ type: 'command', command: 'true' }];
const check = (events: object) => validateHooksContent(JSON.stringify({ version: 1, hooks: events }));
/**
 * Errors come before warnings, wherever they are in the file, and the expected lists follow this
 * order.
 */
const found = ({ errors, warnings }: ReturnType<typeof check>) =>
  [...errors, ...warnings].map(({ severity, path, message }) => `${severity} ${path}: ${message}`);

test('an old event name is replaced by the new one, and an unknown name is ignored', () => {
  const [first, second] = [
    { matcher: 'a', hooks },
    { matcher: 'b', hooks },
  ];
  // Every object inherits a property named "constructor", so this name would be found if events
  // were looked up in a plain object.
  const content = { hooks: { TodoStateChange: [first], constructor: [first], SessionStatusChange: [second] } };
  const warnings = recordLog('warn');
  expect(validateHooksConfig(content).config?.hooks).toEqual({ SessionStatusChange: [first, second] });
  // Other warnings may be recorded too, such as the one for the old name.
  expect(warnings).toContainEqual(['Unknown event types ignored: constructor']);
  expect(found(validateHooksContent(JSON.stringify(content)))).toEqual([
    expect.stringContaining("warning hooks.TodoStateChange: Event 'TodoStateChange' has been renamed"),
  ]);
});

test('an invalid matcher is left out without affecting the others, and null counts as missing', () => {
  const faulty = [{ matcher: 5, hooks }, { hooks: [] }, null];
  // Each faulty matcher is left out alone, but a value that is no list, such as "x", leaves the
  // event with an empty list.
  const { config, errors } = validateHooksConfig({
    version: null,
    hooks: { Stop: [...faulty, { matcher: null, enabled: null, hooks }], LabelAdd: 'x' },
  });
  expect(config).toEqual({ hooks: { Stop: [{ hooks }], LabelAdd: [] } });
  // Compares only the paths, which keep the positions in the file although the faulty matchers are
  // gone from `config`.
  expect(errors.map((error) => error.split(': ')[0])).toEqual([
    'hooks.Stop.0.matcher',
    'hooks.Stop.1.hooks',
    'hooks.Stop.2',
    'hooks.LabelAdd',
  ]);
});

// Paths of format errors have dots before positions, as in "Later.0", unlike the brackets in the
// tests below.
test.each([
  ['nothing in it', '{}', ['warning hooks: No hooks configured']],
  ['only names that mean nothing', '{"hooks":{"Later":[]}}', ['warning hooks: No hooks configured']],
  [
    'a matcher without hooks, whatever its event',
    '{"hooks":{"Later":[{"hooks":[]}]}}',
    ['error hooks.Later.0.hooks: At least one hook required'],
  ],
  [
    'an empty command',
    '{"hooks":{"Stop":[{"hooks":[{"type":"command","command":""}]}]}}',
    ['error hooks.Stop.0.hooks.0.command: Command cannot be empty'],
  ],
  ['a list', '[]', [expect.stringMatching(/^error root: /)]],
  ['a byte-order mark', '\uFEFF{}', [expect.stringMatching(/^error : Invalid JSON: /)]],
])('a file with %s', (_, text, issues) => expect(found(validateHooksContent(text))).toEqual(issues));

// An empty second value means that no problem is expected. Patterns in which repetitions are
// nested or follow each other are rejected, as they can take extremely long on some texts. The
// lengths 500 and 501 are the two sides of the limit.
test.each([
  ['(a+)+', 'rejected'],
  ['(.*)+', 'rejected'],
  ['.*.*', 'rejected'],
  ['.+.+', 'rejected'],
  ['(a|b)*', 'rejected'],
  ['(', 'Invalid regex'],
  ['a'.repeat(501), 'too long (501 chars, max 500)'],
  ['a+b*', ''],
  ['(ab)+', ''],
  ['x(.*)y', ''],
  ['a'.repeat(500), ''],
])('the matcher %.10s', (matcher, problem) => {
  const issues = found(check({ LabelAdd: [{ matcher, hooks }] }));
  expect(issues).toEqual(problem ? [expect.stringContaining(problem)] : []);
});

test('invalid times, time zones and permission modes are reported', () => {
  const tick = { cron: '0 9 * * 1-5', timezone: 'Asia/Tokyo', hooks };
  expect(found(check({ SchedulerTick: [tick] }))).toEqual([]);
  // Six fields are one too many for a cron expression.
  const bad = { cron: '* * * * * *', timezone: 'Mars/Base', permissionMode: 'allow-all', hooks };
  // The first matcher is valid in itself, and gets a warning only because its event is not
  // SchedulerTick.
  expect(found(check({ Stop: [tick, bad] }))).toEqual([
    expect.stringContaining('error hooks.Stop[1].cron: Invalid cron expression: '),
    'error hooks.Stop[1].timezone: Invalid timezone: Mars/Base',
    'warning hooks.Stop[0].cron: Cron expressions are only used for SchedulerTick events',
    expect.stringContaining('warning hooks.Stop[1].permissionMode: '),
    'warning hooks.Stop[1].cron: Cron expressions are only used for SchedulerTick events',
  ]);
});

test('unknown labels are reported with their position in the file', () => {
  const workspace = mkdtempSync(join(tmpdir(), 'hooks-'));
  const labels = ['priority::high', 'nowhere::1'];
  expect(found(validateHooks(workspace))).toEqual(['warning : hooks.json does not exist (no hooks configured)']);
  // Under the new name, the matcher with labels would be the third one. The path must still have
  // the old name and position 1, as in the file.
  const matchers = { SessionStatusChange: [{ hooks }], TodoStateChange: [{ hooks }, { labels, hooks }] };
  writeFileSync(join(workspace, 'hooks.json'), JSON.stringify({ hooks: matchers }));
  // Leaves out the first line, the warning about the old name. Only the part before "::" is looked
  // up, and "priority" is known although the folder contains nothing but hooks.json.
  expect(found(validateHooks(workspace)).slice(1)).toEqual([
    'warning hooks.TodoStateChange[1].labels: Label "nowhere" does not exist in workspace',
  ]);
  rmSync(workspace, { recursive: true });
});
