/*
 * Each test fills a new workspace folder with hooks, labels, skills or agents, starts a
 * SessionManager on it and waits for the effects. These show in the recorded event types, the
 * provider's requests, the list of sessions and the files that hook commands write. The workspace
 * and the event types are new for each test, while one provider serves them all. Calling start
 * again within a test stands for a restart: it replaces the manager but keeps the folder and the
 * events recorded so far.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { UpdateAgentOptions, Workspace } from '@zorva-agent/core';
import { BaseAgent } from '@zorva-agent/shared/agent';
import * as agents from '@zorva-agent/shared/agents';
import { addWorkspace, loadUndamagedConfig, saveConfig } from '@zorva-agent/shared/config';
import { HookSystem } from '@zorva-agent/shared/hook-system';
import type { HookMatcher, HooksConfig } from '@zorva-agent/shared/hooks';
import { ensureDefaultPermissions } from '@zorva-agent/shared/permissions';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { prepareConfig, startModel } from '../agent/test-agents.ts';
import { SessionManager } from '../session-manager.ts';

// Tests hooks, schedules and heartbeats with the real agent runtime and a fake model, but without a window.

prepareConfig();
ensureDefaultPermissions();
const provider = await startModel('model');

let workspace: Workspace;
let sessions: SessionManager;
let eventTypes: unknown[];

beforeEach(() => {
  const rootPath = mkdtempSync(join(homedir(), 'workspace-'));
  workspace = addWorkspace({ name: rootPath, rootPath });
  eventTypes = [];
});
afterEach(async () => {
  // The sessions end before the mocks are restored, so the clock does not jump back under a
  // running manager.
  await sessions.cleanup();
  vi.restoreAllMocks();
});
afterAll(() => provider.close());

const pathOf = (name: string) => join(workspace.rootPath, name);
const write = (name: string, content: object | string) => writeFile(pathOf(name), content);
/**
 * A missing file reads as empty text, so a poll can begin before the file is written.
 */
const read = (name: string) => (existsSync(pathOf(name)) ? readFileSync(pathOf(name), 'utf8') : '');
const listed = () => sessions.getSessions(workspace.id);
/**
 * Only requests of round 0 count, so a turn that goes back to the model after a tool call is
 * counted once.
 */
const said = (text: string) =>
  provider.requests.filter(({ turn }) => turn?.round === 0 && turn.userText.includes(text));
const finishedTurns = () => eventTypes.filter((type) => type === 'complete').length;
const prompting = (prompt: string, fields = {}): HookMatcher => ({ ...fields, hooks: [{ type: 'prompt', prompt }] });
const running = (command: string, timeout?: number): HookMatcher => ({
  permissionMode: 'allow-all',
  hooks: [{ type: 'command', command, timeout }],
});

function writeHooks(hooks: HooksConfig['hooks']): void {
  write('hooks.json', { hooks });
}

function addAgent(slug: string, updates: UpdateAgentOptions): void {
  agents.createAgent(workspace.id, { slug, name: slug });
  agents.updateAgent(workspace.id, slug, updates);
}

const everyMinute = (prompt: string) => [{ id: '1', label: '', cron: '* * * * *', enabled: true, prompt }];

/**
 * Taken before the clock is mocked. The mock calls it, and calling Date.now there instead would
 * recurse without end.
 */
const realNow = Date.now;

/** Starts or restarts the application, with a clock that is set so that the first tick comes after `tickInMs`. */
async function start(tickInMs = 59_000): Promise<void> {
  await sessions?.cleanup();
  sessions = new SessionManager((_, __, event?: unknown) => eventTypes.push(Object(event).type));
  await sessions.initialize();
  // At 12:00:20 with a tick in 1000 ms, this rounds up to 12:02:00 and takes off one second, so
  // the clock is set to 12:01:59. The default of 59 seconds gives 12:01:01 and keeps the tick out
  // of a short test. Date.now may already be mocked by an earlier start, so the base is the mocked
  // time and the lead is counted from the real one. The clock thus moves only forward at a
  // restart.
  const lead = Math.ceil(Date.now() / 60_000 + 1) * 60_000 - tickInMs - realNow();
  vi.spyOn(Date, 'now').mockImplementation(() => realNow() + lead);
  sessions.setupConfigWatcher(workspace.rootPath, workspace.id);
}

/** Activates the agent for one tick only, because on a busy machine its turn may still be running at the next tick. */
async function runOneTick(slug: string): Promise<void> {
  // The number of finished turns also serves as the number of sessions. This holds only while
  // every session in the list has had exactly one finished turn since the test began.
  const before = finishedTurns();
  agents.updateAgent(workspace.id, slug, { isActive: true });
  await start(1000);
  await expect.poll(() => listed().length).toBe(before + 1);
  agents.updateAgent(workspace.id, slug, { isActive: false });
  await expect.poll(finishedTurns).toBe(before + 1);
}

test('a new label starts one session, which does not start the hook again; a restart and a rename start nothing', async () => {
  // The prompt of the hook below becomes "!say Look at ticket::7", which fits this pattern. The
  // started session thus earns the label itself, which is the case that could start the hook
  // again.
  const autoRules = [{ pattern: 'ticket::(\\d+)', valueTemplate: '$1' }];
  write('labels/config.json', {
    version: 1,
    labels: [{ id: 'ticket', name: 'Ticket', valueType: 'string', autoRules }],
  });
  await start();
  // The spy still runs the real method. Waiting for its first call makes sure that the hooks
  // written after the start are loaded before a label is added.
  const reload = vi.spyOn(HookSystem.prototype, 'reloadConfig');
  writeHooks({ LabelAdd: [prompting('!say Look at $ZORVA_LABEL', { labels: ['seen'] })] });
  await expect.poll(() => reload.mock.calls).not.toEqual([]);
  const { id } = await sessions.createSession(workspace.id, { labels: ['old'] });
  await sessions.runCommand(id, { type: 'setLabels', labels: ['old', 'ticket::7'] });
  await expect.poll(finishedTurns).toBe(1);
  expect(eventTypes).toContain('session_created');
  const run = listed().find((session) => session.id !== id);
  expect(run).toMatchObject({ name: 'Hook: !say Look at ticket::7', labels: ['seen', 'ticket::7'] });

  // If the new session had caused other events, the file would list them before this "FlagChange".
  await sessions.runCommand(run?.id ?? '', { type: 'flag' });
  await expect.poll(() => read('events.jsonl')).toContain('FlagChange');
  await start();
  await sessions.runCommand(id, { type: 'rename', name: 'Another name' });
  await sessions.runCommand(id, { type: 'flag' });
  // The pattern takes the event names out of the log, except those that begin with "Sched", which
  // depend on the clock. The exact list shows that neither the restart nor the rename has added an
  // entry.
  await expect
    .poll(() => read('events.jsonl').match(/(?<="type":")(?!Sched)\w+/g))
    .toEqual(['LabelAdd', 'FlagChange', 'FlagChange']);
  expect(listed()).toHaveLength(2);
});

test('a hook starts no second session while the first one is working', async () => {
  writeHooks({ LabelConfigChange: [prompting('!hang')] });
  write('labels/config.json', { version: 1, labels: [] });
  await start();
  for (const count of [1, 2]) {
    // The id differs in each round, so the second write is a real change as well.
    write('labels/config.json', { version: 1, labels: [{ id: `l${count}`, name: 'L' }] });
    // One write may be logged more than once, so only a lower limit is checked.
    await expect.poll(() => read('events.jsonl').match(/LabelConfigChange/g)?.length).toBeGreaterThanOrEqual(count);
    // In the first round this waits for the run to start. In the second the number must still be
    // 1, although the hook's event has come again.
    await expect.poll(() => said('!hang').length).toBe(1);
  }
  expect(listed()).toHaveLength(1);
});

test('hooks run during a turn, and those that fail or hang neither allow nor block a call', async () => {
  const allow = '{"hookSpecificOutput":{"hookEventName":"PreToolUse","permissionDecision":"allow"}}';
  // Before each call, one hook fails, one sleeps, one answers "allow" and one has a matcher that
  // is not a valid regular expression. None of them may decide about the call.
  writeHooks({
    PreToolUse: [
      running('exit 2'),
      running('sleep 300', 300),
      running(`echo '${allow}'`),
      { ...running('true'), matcher: '(' },
    ],
    PostToolUse: [running(`printf '%s\\n' "$ZORVA_TOOL_NAME $ZORVA_TOOL_RESPONSE" >> ${pathOf('used')}`)],
  });
  provider.use({
    when: 'Read and write',
    reply: [
      { tool: { name: 'Bash', input: { command: `ls ${workspace.rootPath}` } } },
      { tool: { name: 'Write', input: { file_path: pathOf('made.txt'), content: 'x' } } },
      { text: 'Done.' },
    ],
  });
  await start();
  // The mode "safe" must decide alone: "ls" runs in spite of the failing hook, and the file is not
  // written in spite of the hook that allows it.
  const { id } = await sessions.createSession(workspace.id, { name: 'Named', permissionMode: 'safe' });
  await sessions.sendMessage(id, 'Read and write');
  // A dot does not match a line break, so the pattern fits a file of exactly one line. The hook
  // after a tool has therefore run for Bash and not for the refused Write.
  expect(read('used')).toMatch(/^Bash \{\\"stdout\\":.*hooks\.json.*\n$/);
  expect(existsSync(pathOf('made.txt'))).toBe(false);
});

test('hook commands of a workspace do not run while it is removed from the list', async () => {
  writeHooks({ FlagChange: [running(`echo "$ZORVA_IS_FLAGGED" >> ${pathOf('flags')}`)] });
  await start();
  const { id } = await sessions.createSession(workspace.id);
  const config = loadUndamagedConfig();
  if (!config) throw new Error('There is no configuration');
  saveConfig({ ...config, workspaces: config.workspaces.filter((entry) => entry.id !== workspace.id) });
  await sessions.runCommand(id, { type: 'flag' });
  // The event is logged even though its command must not run. Waiting for it ensures that the
  // first change was handled before the workspace is put back in the list.
  await expect.poll(() => read('events.jsonl')).toContain('FlagChange');
  saveConfig(config);
  // If the first change had run its command, the file would begin with "true".
  await sessions.runCommand(id, { type: 'unflag' });
  await expect.poll(() => read('flags')).toContain('false');
  expect(read('flags')).toBe('false\n');
});

test('an agent gets its instructions and goals, and reports progress; its message is delivered once and can be answered', async () => {
  const { id: w } = workspace;
  addAgent('ann', { permissionMode: 'allow-all', systemPrompt: 'Be brief.', schedules: everyMinute('Report') });
  // Bob starts inactive, so the tick meant for Ann does not start him too.
  addAgent('bob', { permissionMode: 'allow-all', isActive: false, schedules: everyMinute('Read your mail') });
  agents.createObjective(w, 'ann', { title: 'Sell', keyResults: [{ title: 'Calls', targetValue: 9, unit: '' }] });
  const message = (input: object) => ({
    name: 'mcp__session__agent_message',
    input: { type: 'request', subject: 'Numbers', body: 'Send them', ...input },
  });
  provider.use({
    when: /Report$/,
    reply: () => {
      // The ids are read from the prompt, as a model would do.
      const told = JSON.stringify(said('Report')[0]?.body);
      // The first id must be the objective's and the second its key result's, so this relies on
      // their order in the prompt.
      const [objectiveId, keyResultId] = told.match(/(?<=\[id: )[\da-f-]{36}/g) ?? [];
      const report = { name: 'mcp__session__update_goal_progress', input: { objectiveId, keyResultId, value: 4 } };
      return [{ tools: [report, message({ toAgentSlug: 'bob' })] }, { text: 'Reported.' }];
    },
  });
  await runOneTick('ann');
  expect(JSON.stringify(said('Report')[0]?.body)).toContain('Be brief.');
  expect(agents.loadGoals(w, 'ann').objectives[0]?.keyResults).toMatchObject([
    { currentValue: 4, checkInHistory: [{ sessionId: listed()[0]?.id }] },
  ]);

  const statuses = () => agents.loadMessages(w).map(({ status, chainDepth }) => `${status} ${chainDepth}`);
  // Bob's first run fails at the model. The message must then be pending again, so that the next
  // run can deliver it.
  provider.use({ when: 'Read your mail', reply: { status: 400 } });
  await runOneTick('bob');
  await expect.poll(statuses).toEqual(['pending 0']);

  provider.use({
    when: /<message id="([^"]+)" from="ann"/,
    // The id captured from the prompt links the answer to Ann's message.
    reply: (_, match) => [{ tool: message({ toAgentSlug: 'ann', replyToId: match?.[1] }) }, { text: 'Answered.' }],
  });
  await runOneTick('bob');
  // The answer is one step deeper in the chain than the message it replies to, hence 0 and 1.
  await expect.poll(statuses).toEqual(['processed 0', 'pending 1']);
  await runOneTick('bob');
  expect(said('Read your mail').at(-1)?.turn?.userText).not.toContain('Send them');
  // The newest session comes first: three runs of Bob, then the one of Ann.
  expect(listed().map(({ name }) => name)).toEqual([...Array(3).fill('[bob] Read your mail'), '[ann] Report']);
});

test('a run ends its runtime, and after a restart its session still has the instructions and only the skills of its agent', async () => {
  for (const slug of ['mine', 'other']) {
    write(`skills/${slug}/SKILL.md`, `---\nname: ${slug}\ndescription: A skill\n---\nText of ${slug}.`);
  }
  addAgent('ann', { systemPrompt: 'Be terse.', skillSlugs: ['mine'], schedules: everyMinute('!say Done') });
  const dispose = vi.spyOn(BaseAgent.prototype, 'dispose');
  await runOneTick('ann');
  // The runtime must be disposed of by the end of the run itself, because the manager is cleaned
  // up only at the restart below.
  await expect.poll(() => dispose.mock.calls.length).toBe(1);

  await start();
  const use = (skill: string) => ({ tool: { name: 'Skill', input: { skill } } });
  provider.use({ when: 'Go on', reply: [use('other'), use('mine'), { text: 'Done.' }] });
  await sessions.sendMessage(listed()[0]?.id ?? '', 'Go on');
  // A round above 0 means that the request follows tool calls, so its body holds the results of
  // both skills.
  const told = JSON.stringify(provider.requests.findLast(({ turn }) => turn?.round)?.body);
  // JSON.stringify escapes line breaks, so ".*" can span the whole body. The pattern also fixes
  // the order: the refusal of "other" comes before the text of "mine".
  expect(told).toMatch(/Be terse.*Be terse.*Go on.*not assigned to you.*Text of mine/);
  expect(told).not.toContain('Text of other');
});

test('no new run starts while the last one waits for permission', async () => {
  const write = { name: 'Write', input: { file_path: pathOf('asked.txt'), content: 'x' } };
  provider.use({ when: 'Beat', reply: [{ tool: write }, { text: 'Written.' }] });
  addAgent('ann', {});
  await start();
  const setInterval = (intervalMinutes: number) => {
    agents.updateAgent(workspace.id, 'ann', { heartbeat: { enabled: true, intervalMinutes, prompt: 'Beat' } });
    sessions.reloadHeartbeats(workspace.id);
  };
  const beatOnce = async () => {
    // Only these two timers are faked, and the heartbeat is reloaded afterwards so that its timer
    // is a fake one. Advancing by 60,000 ms then reaches the interval of one minute at once.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    setInterval(1);
    vi.advanceTimersByTime(60_000);
    // The interval is taken back while the fake clock stands still, so one call gives one beat.
    // Real timers must be back before the next poll, which waits with them.
    setInterval(0);
    vi.useRealTimers();
    // Sessions are created in order. So if the heartbeat has started a run, the session of that run exists after this
    // call.
    await sessions.createSession(workspace.id);
  };
  // The sessions that beatOnce creates itself have no agent and are left out.
  const runs = () => listed().filter(({ agentSlug }) => agentSlug);
  await beatOnce();
  await expect.poll(() => eventTypes).toContain('permission_request');
  await beatOnce();
  expect(runs()).toHaveLength(1);
  // Cancelling ends the wait for permission and with it the turn, so the third beat may start a
  // second run.
  sessions.cancelProcessing(runs()[0]?.id ?? '');
  await expect.poll(finishedTurns).toBe(1);
  await beatOnce();
  await expect.poll(runs).toHaveLength(2);
});

test('the hooks of a workspace run as soon as its drive is connected', async () => {
  writeHooks({ FlagChange: [running(`echo ran > ${pathOf('ran')}`)] });
  const { id, rootPath } = workspace;
  renameSync(rootPath, `${rootPath}-away`);
  mkdirSync(rootPath); // the empty mount point of a disconnected drive
  await start();
  rmSync(rootPath, { recursive: true });
  renameSync(`${rootPath}-away`, rootPath);
  // The call in start found an empty folder. This second call for the same workspace finds the
  // hooks, without a restart.
  sessions.setupConfigWatcher(rootPath, id);
  const session = await sessions.createSession(id);
  await sessions.runCommand(session.id, { type: 'flag' });
  await expect.poll(() => read('ran')).toBe('ran\n');
});
