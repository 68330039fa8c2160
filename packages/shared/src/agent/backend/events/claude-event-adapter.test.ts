/*
 * Replays recorded runtime messages through an adapter and checks the events that come out.
 * Messages go in one after another, because the adapter carries the turn id, the unfinished text
 * and the running tasks from one to the next. Where a list is compared with toMatchObject, an
 * event may have more fields than the test names, but the number and order of the events must
 * match, so one extra event fails the test.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk';
import type { AgentEvent } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { mapSDKErrorToTypedError } from '../../errors/index.ts';
import { toolMetadataStore } from '../../interceptor/index.ts';
import { ClaudeEventAdapter, getResultError } from './index.ts';

const sessionDir = mkdtempSync(join(homedir(), 'session-'));

/** Messages that the runtime sent in a real query, without the fields that the adapter does not read. */
function readRecording(name: string): SDKMessage[] {
  // Without the trim, a newline at the end would give an empty last line, which JSON.parse
  // rejects.
  const lines = readFileSync(new URL(`recordings/${name}.jsonl`, import.meta.url), 'utf8')
    .trim()
    .split('\n');
  return lines.map((line) => JSON.parse(line));
}

function createAdapter(): ClaudeEventAdapter {
  return new ClaudeEventAdapter({
    sessionDir,
    // The adapter's reports have no `apiError`, so it is added here to complete them.
    mapSDKError: (report) => mapSDKErrorToTypedError({ ...report, apiError: null }),
  });
}

function eventsOf(recording: string): AgentEvent[] {
  const adapter = createAdapter();
  return readRecording(recording).flatMap((message) => adapter.adapt(message));
}

const withoutPieces = (events: AgentEvent[]) => events.filter(({ type }) => type !== 'text_delta');

test('the sub-agent tool is "Task" also when the model calls it "Agent"', () => {
  const adapter = createAdapter();
  // The quotes limit the replacement to strings that are exactly "Task", so longer texts with that
  // word stay as they were.
  const messages: SDKMessage[] = JSON.parse(JSON.stringify(readRecording('turn')).replaceAll('"Task"', '"Agent"'));
  const events = messages.flatMap((message) => adapter.adapt(message));
  const names = events.flatMap((event) =>
    'toolName' in event && event.toolUseId === 'call-task' ? event.toolName : [],
  );
  // Comparing sets also fails if no event has a tool name, because an empty set is not equal.
  expect(new Set(names)).toEqual(new Set(['Task']));
});

test('a turn with texts, tools and a sub-agent', async () => {
  // The labels must be stored first, because the adapter looks them up by call id when it reports
  // the start of a call.
  await toolMetadataStore.set('call-find', { displayName: '人を探す', intent: '電話', timestamp: 1 }, sessionDir);
  const events = eventsOf('turn');
  const labels = { displayName: '人を探す', intent: '電話' };
  // A call of the main conversation starts twice: with an empty input when the model begins to
  // write it, then with the whole input. The call inside the sub-agent starts once, because the
  // adapter skips the stream events of sub-agents.
  expect(withoutPieces(events)).toMatchObject([
    { type: 'usage_update', usage: { inputTokens: 15 } },
    { type: 'text_complete', text: 'I ask a helper. And I read.', isIntermediate: true },
    { type: 'tool_start', toolUseId: 'call-task', toolName: 'Task', input: {} },
    { type: 'tool_start', toolUseId: 'call-task', input: { prompt: 'COUNT them' } },
    { type: 'tool_start', toolUseId: 'call-read', input: {}, parentToolUseId: undefined },
    { type: 'tool_start', toolUseId: 'call-read', input: { file_path: 'notes.txt' }, parentToolUseId: undefined },
    { type: 'tool_start', toolUseId: 'call-find', input: {}, ...labels },
    { type: 'tool_start', toolUseId: 'call-find', input: { name: 'Ann' }, ...labels },
    { type: 'text_complete', text: 'Then I go on.', isIntermediate: true },
    { toolUseId: 'call-read', result: 'one\ntwo\n', fileResult: { kind: 'lines', startLine: 1 }, isError: false },
    { type: 'task_progress', toolUseId: 'call-task' },
    { type: 'tool_start', toolUseId: 'call-count', intent: 'Count the lines', parentToolUseId: 'call-task' },
    { type: 'tool_result', toolUseId: 'call-count', result: '2 notes.txt', parentToolUseId: 'call-task' },
    { type: 'tool_result', toolUseId: 'call-task', result: 'Two lines.\nagentId: agent-1 (more for the model)' },
    { type: 'tool_result', toolUseId: 'call-find', input: { name: 'Ann' }, isError: true },
    { type: 'usage_update', usage: { inputTokens: 18 } },
    { type: 'text_complete', text: 'It has two lines.', isIntermediate: false },
    { type: 'complete', usage: { inputTokens: 18, outputTokens: 14, contextWindow: 200_000, costUsd: 0.0005916 } },
  ]);

  const texts = events.filter((event) => event.type === 'text_complete');
  expect(new Set(texts.map(({ turnId }) => turnId)).size).toBe(3);
  // `end` changes the turn id only after it has returned a text, so the pieces streamed before it
  // share the id of the whole text and must add up to it.
  for (const { text, turnId } of texts) {
    const pieces = events.flatMap((event) =>
      event.type === 'text_delta' && event.turnId === turnId ? event.text : [],
    );
    expect(pieces.join('')).toBe(text);
  }
});

test('a shell and a sub-agent that continue in the background are reported until they end', () => {
  const tasks = eventsOf('background').filter(({ type }) => /_backgrounded|_ended/.test(type));
  // Both calls return while their tasks still run, which gives the first two events. The ends
  // follow the order in which the tasks finish, so the shell comes first here.
  expect(tasks).toMatchObject([
    { type: 'task_backgrounded', toolUseId: 'call-task', taskId: 'agent-1' },
    { type: 'shell_backgrounded', toolUseId: 'call-shell', shellId: 'shell-1', intent: 'Wait', command: 'sleep 60' },
    { type: 'task_ended', toolUseId: 'call-shell', isError: false },
    { type: 'task_ended', toolUseId: 'call-task', isError: false },
  ]);
});

test.each([
  ['refused-key', 'invalid_api_key'],
  ['image-too-large', 'image_too_large'],
  ['broken-off', 'network_error'],
])(
  'a failure is reported once, and a text that broke off with it does not count as complete: %s',
  (recording, code) => {
    // The list must have exactly these two events, so a second error or a completed text would
    // fail the test.
    expect(withoutPieces(eventsOf(recording)).filter(({ type }) => type !== 'usage_update')).toMatchObject([
      { type: 'typed_error', error: { code } },
      { type: 'complete' },
    ]);
  },
);

test('a failure from which the runtime recovers is not reported', () => {
  const events = eventsOf('got-over').map(({ type }) => type);
  expect(events).toContain('tool_result');
  expect(events).not.toContain('typed_error');
});

test('a repeated answer replaces the one that broke off', () => {
  const texts = eventsOf('said-again').filter((event) => event.type === 'text_delta' || event.type === 'text_complete');
  // The new answer has no pieces with its id, so it came as a whole. `finishBlock` sees the
  // unknown message id and starts a new message, which discards the broken text.
  expect(texts.at(-1)).toMatchObject({ type: 'text_complete', text: 'First part. Second part.', turnId: 'msg_0020' });
  expect(new Set(texts.slice(0, -1).map(({ turnId }) => turnId))).toEqual(new Set(['msg_0010']));
});

test('the result of a lost conversation reports that it is lost', () => {
  expect(readRecording('lost-conversation').map(getResultError)).toEqual([
    'No conversation found with session ID: 11111111-2222-4333-8444-555555555555',
  ]);
});

test('the context is smaller after the conversation was compacted', () => {
  // The size after compaction becomes the adapter's stored context, so the final event repeats
  // 106.
  expect(eventsOf('compaction')).toMatchObject([
    { type: 'status', message: 'Compacting conversation...', statusType: 'compacting' },
    { type: 'usage_update', usage: { inputTokens: 106 } },
    { type: 'info', message: 'Compacted Conversation', statusType: 'compaction_complete' },
    { type: 'complete', usage: { inputTokens: 106 } },
  ]);
});

test("the model's text so far is kept when the turn is stopped", () => {
  // This recording ends with a result that counts as no failure, so the unfinished text is
  // reported and not dropped.
  expect(withoutPieces(eventsOf('stopped'))).toMatchObject([
    { type: 'usage_update' },
    { type: 'text_complete', text: 'First part. ' },
    { type: 'complete' },
  ]);
  const adapter = createAdapter();
  // Stops before the result message arrives, so the text is still held in the adapter and only
  // `flushPending` can return it.
  for (const message of readRecording('stopped').slice(0, 4)) adapter.adapt(message);
  expect(adapter.flushPending({ wasStopped: true })).toMatchObject([{ type: 'text_complete', text: 'First part. ' }]);
});

test('the usage so far is kept when the turn is stopped', () => {
  const adapter = createAdapter();
  const messages = readRecording('turn');
  // Leaves out the last message, the result, so the total must come from the counts that the
  // adapter added up itself.
  for (const message of messages.slice(0, -1)) adapter.adapt(message);
  const calls = messages.filter((message) => JSON.stringify(message).includes('"output_tokens":7'));
  // Each finished call adds 7 tokens, so two calls would give 14.
  expect(adapter.getUsage()).toMatchObject({ outputTokens: 7 * calls.length });
});
