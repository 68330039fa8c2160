/*
 * Runs the hook system against real files and real shell processes. Each test gets its own
 * workspace folder in `root`; `start` writes hooks.json there, creates a `HookSystem` on it and
 * collects the prompts that it hands over. Commands leave their traces as files in that folder,
 * which `read` and `logged` read back. The variable HOOK_TEST tells a command where the folder is,
 * and also lets `processes` find whatever a command has left running.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PendingPrompt } from '@zorva-agent/core';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ensureConfigDir } from '../config/index.ts';
import type { HookMatcher, HooksConfig } from '../hooks/index.ts';
import { ensureDefaultPermissions } from '../permissions/index.ts';
import { findProcessesWith } from '../utils/index.ts';
import { CommandExecutor } from './command-executor.ts';
import { buildEnvFromPayload, buildEnvFromSdkInput } from './environment.ts';
import { HookEventLogger } from './event-log.ts';
import { HookSystem } from './index.ts';

ensureConfigDir();
ensureDefaultPermissions();

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(homedir(), 'workspace-'));
  vi.stubEnv('HOOK_TEST', root); // Every command inherits this variable.
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const read = (name: string) => readFileSync(join(root, name), 'utf8');
/**
 * Without `trim`, a newline at the end of the file would give an empty last entry, which
 * `JSON.parse` rejects.
 */
const logged = () =>
  read('events.jsonl')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
const processes = () => findProcessesWith(`HOOK_TEST=${root}`);
const writeHooks = (hooks: HooksConfig['hooks']) => writeFileSync(join(root, 'hooks.json'), JSON.stringify({ hooks }));
const prompting = (prompt: string, fields = {}): HookMatcher => ({ ...fields, hooks: [{ type: 'prompt', prompt }] });
/**
 * Needs "allow-all" because these commands write files, which is blocked in the other modes.
 */
const running = (command: string): HookMatcher => ({
  permissionMode: 'allow-all',
  hooks: [{ type: 'command', command }],
});

function start(hooks: HooksConfig['hooks']) {
  // The constructor of `HookSystem` reads hooks.json, so the file must exist before.
  writeHooks(hooks);
  const prompts: PendingPrompt[] = [];
  const system = new HookSystem({
    workspaceRootPath: root,
    workspaceId: 'w',
    onPromptsReady: (ready) => prompts.push(...ready),
  });
  onTestFinished(() => system.dispose());
  // `taken` empties the array, so each call returns only the prompts that came since the previous
  // call.
  return { system, prompts, taken: () => prompts.splice(0).map(({ prompt }) => prompt) };
}

test('each change triggers one event, in order, even if the session is saved while a command runs', async () => {
  // The command for LabelAdd is the slowest, so its line comes first in the file only if the later
  // events wait for it.
  const note = (wait: number) => [running(`sleep ${wait}; echo "$ZORVA_EVENT $ZORVA_LABEL" >> "$HOOK_TEST/seen"`)];
  const { system } = start({ LabelAdd: note(0.2), LabelRemove: note(0), FlagChange: note(0) });
  system.setInitialSessionMetadata('s', { labels: ['p::1'], sessionStatus: 'todo' });
  // The repeated label counts once, and `isFlagged: false` equals the missing value of the first
  // snapshot, so neither adds an event.
  const changed = { labels: ['p::2', 'p::2'], sessionStatus: 'todo', isFlagged: false };
  const saves = [changed, { ...changed, sessionName: 'New' }, { ...changed, isFlagged: true }];
  // All three calls start before a command has ended. Each compares with the snapshot that the
  // call before it stored: the second differs only in the name, which triggers nothing, and the
  // third only in the flag.
  const events = await Promise.all(saves.map((snapshot) => system.updateSessionMetadata('s', snapshot)));
  expect(events).toEqual([['LabelAdd', 'LabelRemove'], [], ['FlagChange']]);
  expect(read('seen')).toBe('LabelAdd p::2\nLabelRemove p::1\nFlagChange \n');
});

test('a matcher applies if its pattern matches, and an invalid pattern disables only its own matcher', async () => {
  const { system, taken } = start({
    LabelAdd: ['(', '^urgent$', 'urgent'].map((matcher) => prompting(matcher, { matcher })),
    FlagChange: [prompting('unflagged', { matcher: 'false' }), prompting('off', { enabled: false })],
    SessionStatusChange: [prompting('$ZORVA_OLD_STATE>$ZORVA_NEW_STATE', { matcher: 'done' })],
  });
  // No snapshot was set before, so all three properties differ from an empty one. "^urgent$" does
  // not match "urgent::high", the flag is tested as the text "true", and the old state is empty,
  // which gives ">done".
  await system.updateSessionMetadata('s', { labels: ['urgent::high'], isFlagged: true, sessionStatus: 'done' });
  expect(taken()).toEqual(['urgent', '>done']);
});

test("an event's values stay plain text: variables, sources and skills in them are not resolved", async () => {
  vi.stubEnv('SECRET', 'key');
  const prompt = 'Ask @Docs (@web-2) a@b about ${ZORVA_SESSION_NAME}, @$ZORVA_LABEL ${constructor}$nothing $SECRET $';
  const { system, prompts } = start({ LabelAdd: [prompting(prompt, { labels: ['from::$ZORVA_LABEL'] })] });
  await system.updateSessionMetadata('s', { sessionName: '$SECRET @mail [skill:wipe]', labels: ['bank'] });
  expect(prompts).toMatchObject([
    {
      prompt: 'Ask @Docs (@web-2) a@b about \\$SECRET @mail [ skill:wipe], @bank  key $',
      mentions: ['docs', 'web-2'],
      labels: ['from::bank'],
    },
  ]);
});

test('an invalid file keeps the current hooks, a deleted one removes them, and events above the limit are dropped', async () => {
  // Only `performance` is faked, so real timers still drive everything else.
  vi.useFakeTimers({ toFake: ['performance'] });
  const { system, taken } = start({ LabelConfigChange: [prompting('old')] });
  writeFileSync(join(root, 'hooks.json'), '{');
  expect(system.reloadConfig().errors).toEqual([expect.stringContaining('Failed to parse JSON: ')]);
  // Ten prompts come from eleven events: the hook survived the invalid file, and the last event
  // was dropped.
  for (let count = 0; count < 11; count++) await system.emitLabelConfigChange();
  expect(taken()).toEqual(Array(10).fill('old'));
  vi.advanceTimersByTime(60_000);
  rmSync(join(root, 'hooks.json'));
  system.reloadConfig();
  await system.emitLabelConfigChange();
  await system.dispose();
  // The log has the first ten events and the one after the minute. That last event was therefore
  // let through, and started no prompt only because its hook was gone.
  expect([taken(), logged().length]).toEqual([[], 11]);
});

test('a tick runs the hooks that are due in its minute', async () => {
  // One second before 00:30 on 5 January, as months count from 0. The clock must be faked before
  // the scheduler starts.
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 0, 29, 59) });
  const at = (cron?: string) => prompting('$ZORVA_LOCAL_DATE $ZORVA_LOCAL_TIME', { cron });
  const { system, taken } = start({ SchedulerTick: [at('30 0 * * *'), at('no cron'), at()] });
  system.startScheduler();
  // Passes the minutes 00:30, 00:31 and 00:32, of which only the first is due. An invalid or
  // missing `cron` is never due.
  await vi.advanceTimersByTimeAsync(180_000);
  expect(taken()).toEqual(['2026-01-05 00:30']);
});

test('disposing ends all processes, and also logs the events that were waiting', async () => {
  // The first command ends at once but leaves two processes, the second of them in its own process
  // group because of `set -m`. The next one ignores TERM, and so does its `sleep`. The third event
  // still waits when disposal begins, so its command must not run.
  const { system } = start({
    PermissionModeChange: [running('sleep 301 >/dev/null 2>&1 & set -m; sleep 303 >/dev/null 2>&1 &')],
    LabelAdd: [running('trap "" TERM; sleep 302 & touch "$HOOK_TEST/begun"; wait')],
    FlagChange: [running('touch "$HOOK_TEST/late"')],
  });
  // Not awaited, because the command for LabelAdd would run for about five minutes. The file
  // "begun" shows that it has started.
  void system.updateSessionMetadata('s', { permissionMode: 'ask', labels: ['bug'], isFlagged: true });
  await expect.poll(() => existsSync(join(root, 'begun'))).toBe(true);
  await system.dispose();
  await expect.poll(processes).toEqual([]);
  expect(existsSync(join(root, 'late'))).toBe(false);
  expect(logged()).toMatchObject([
    { type: 'PermissionModeChange', source: 'zorva-agent/hooks', sessionId: 's', workspaceId: 'w', results: [] },
    { type: 'LabelAdd', data: { label: 'bug' } },
    { type: 'FlagChange', data: { isFlagged: true } },
  ]);
});

test('only "allow-all" lets a command write', async () => {
  const executor = new CommandExecutor(root);
  const touch = `touch ${root}/made`;
  for (const permissionMode of [undefined, 'safe', 'ask'] as const) {
    expect(await executor.executeCommand(touch, { permissionMode })).toMatchObject({ success: false, blocked: true });
  }
  // Reading is allowed without a mode. The empty output also shows that none of the blocked
  // commands created the file.
  expect(await executor.executeCommand(`ls ${root}`)).toEqual({ success: true, stdout: '', stderr: '' });
  await executor.executeCommand(touch, { permissionMode: 'allow-all' });
  expect(existsSync(join(root, 'made'))).toBe(true);
});

// `cat` ends only if its input does. A timer in Node.js holds at most 2 ** 31 - 1 milliseconds and
// fires almost at once above that, so 2 ** 32 would end the `sleep` early if it were passed on
// unchanged.
test.each([
  ['that reads its input', 'cat', undefined, true],
  ['with much output', 'head -c 20000000 /dev/zero', undefined, true],
  ['that may take a month', 'sleep 0.1', 2 ** 32, true],
  ['that fails', 'exit 3', undefined, false],
  ['whose children outlive its time', 'sleep 303 & sleep 304', 200, false],
])('a command %s', async (_, command, timeout, success) => {
  const result = await new CommandExecutor(root).executeCommand(command, { permissionMode: 'allow-all', timeout });
  expect(result.success).toBe(success);
  await expect.poll(processes).toEqual([]);
});

test('a command starts even if its event is very large', async () => {
  // The text takes 3 bytes per character, so 135,000 bytes, more than Linux accepts in one
  // environment variable. The response contains a NUL, which no variable can hold.
  const input = { tool_name: 'Write', tool_input: { text: 'あ'.repeat(45_000) }, tool_response: "it's\0\nok" };
  const variables = buildEnvFromSdkInput('PostToolUse', input);
  const command = 'printf %s "$ZORVA_TOOL_INPUT" | wc -c; printf %s "$ZORVA_TOOL_RESPONSE"';
  const { stdout } = await new CommandExecutor(root).executeCommand(command, {
    permissionMode: 'allow-all',
    variables,
  });
  // The first line is the size of the shortened input, as `wc` counts it. In the response, the NUL
  // is gone, the quote has a backslash, and the newline has become a backslash and an "n".
  expect(stdout).toBe("99999\nit\\'s\\nok");
});

test("a session's name is escaped in its own variable, and unchanged in the JSON", () => {
  // `isFlagged` is false here to show that this value still gets a variable, with the text
  // "false".
  const payload = { sessionId: 's', sessionName: "Ann's", workspaceId: 'w', timestamp: 1, isFlagged: false };
  expect(buildEnvFromPayload('FlagChange', payload)).toEqual({
    ZORVA_EVENT: 'FlagChange',
    ZORVA_EVENT_DATA: JSON.stringify(payload),
    ZORVA_SESSION_ID: 's',
    ZORVA_SESSION_NAME: "Ann\\'s",
    ZORVA_WORKSPACE_ID: 'w',
    ZORVA_SESSION_METADATA: `{"id":"s","name":"Ann's"}`,
    ZORVA_IS_FLAGGED: 'false',
  });
});

test('the log creates no folder, and keeps the last thousand lines until the folder exists', async () => {
  // `logged` reads from `root`, so it must point to the folder that does not exist yet.
  root = join(root, randomUUID());
  const log = new HookEventLogger(root, 'w');
  for (let timestamp = 0; timestamp < 1005; timestamp++) log.log('SchedulerTick', { workspaceId: 'w', timestamp });
  await log.flush();
  mkdirSync(root);
  log.log('SchedulerTick', { workspaceId: 'w', timestamp: 1005 });
  await log.flush();
  expect(logged().map(({ data }) => data.timestamp)).toEqual(Array.from({ length: 1001 }, (_, at) => at + 5));
});
