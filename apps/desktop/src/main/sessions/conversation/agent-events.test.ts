/*
 * Feeds agent events into `applyAgentEvent` for a session with a running turn and checks what
 * becomes of them. `apply` records what the windows receive for one batch, while the session's
 * messages add up over the whole test. Some tests also flush the session and read its file,
 * because not every message in memory is stored. The value that `apply` returns matters for
 * sign-in errors, where it asks for a second attempt.
 */
import { join } from 'node:path';
import type { AgentEvent, TypedError } from '@zorva-agent/core';
import { getPendingPlanExecution, setPendingPlanExecution } from '@zorva-agent/shared/sessions';
import { beforeEach, describe, expect, test } from 'vitest';
import type { SessionEvent } from '../../../shared/session-events.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { loadStored, TestWorkspace } from '../session/test-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { applyAgentEvent } from './agent-events.ts';

let workspace: TestWorkspace;
let session: ManagedSession;
let turn: RunningTurn;
let sent: SessionEvent[];

beforeEach(async () => {
  workspace = new TestWorkspace();
  session = await workspace.addSession('261221-brave-otter', { messages: [] });
  turn = new RunningTurn(session.id, { messageId: 'message-1', text: 'Hello' });
  // The session's turn and the `turn` that `apply` passes on must be the same object, because
  // events of another turn are ignored.
  Object.assign(session, { turn, messagesLoaded: true });
});

/** Applies the events. `sent` then contains what the windows have received. */
function apply(...events: AgentEvent[]): TypedError | undefined {
  // The array is emptied in place, so `sent` covers the latest call only. The messages of the
  // session are kept.
  workspace.events.length = 0;
  // Only the answer to the last event is returned, so an event whose answer matters has to come
  // last.
  const [answer] = events.map((event) => applyAgentEvent(session, turn, event)).slice(-1);
  // A copy, because the next call empties the original array.
  sent = [...workspace.events];
  return answer;
}

/**
 * Has the same `toolUseId` as `done`, so the two belong to one call. The tests add the input.
 */
const read = { type: 'tool_start', toolName: 'Read', toolUseId: 'read' } as const;
const done = { type: 'tool_result', toolUseId: 'read', toolName: 'Read', result: 'text', isError: false } as const;

test('the complete answer follows the streamed text and is stored; a text between tool calls is not stored', async () => {
  // The two pieces "Hel" and "lo" are held back and joined, so windows get one delta "Hello", and
  // they get it before the complete text.
  apply(
    { type: 'text_complete', text: 'Let me see', isIntermediate: true },
    { type: 'text_delta', text: 'Hel', turnId: 'b' },
    { type: 'text_delta', text: 'lo', turnId: 'b' },
    { type: 'text_complete', text: 'Hello', turnId: 'b' },
  );
  // The text between tool calls takes index 0 in memory, so the answer is at index 1.
  const answer = session.messages[1];
  expect(sent.slice(1)).toMatchObject([
    { type: 'text_delta', delta: 'Hello' },
    { type: 'text_complete', text: 'Hello', turnId: 'b', timestamp: answer?.timestamp },
  ]);
  expect(session).toMatchObject({ lastMessageRole: 'assistant', lastFinalMessageId: answer?.id });
  await flushSession(session);
  // The file has one message where the memory has two: the intermediate text is left out when the
  // session is saved.
  expect(loadStored(session)?.messages).toMatchObject([{ content: 'Hello' }]);
});

test('of an answer that broke off and began again, only the last attempt is kept', async () => {
  apply(
    { type: 'text_delta', text: 'Hello, ', turnId: 'a' },
    { type: 'text_delta', text: 'Hel', turnId: 'b' },
    { type: 'text_delta', text: 'lo', turnId: 'b' },
    { type: 'error', message: 'Connection lost' },
  );
  // The text of turn "a" was still held back when turn "b" began, so it is dropped and no window
  // ever shows it.
  expect(sent[0]).toMatchObject({ type: 'text_delta', delta: 'Hello', turnId: 'b' });
  await flushSession(session);
  // Text that was streamed but never completed is kept as a message, and the error follows it.
  expect(loadStored(session)?.messages).toMatchObject([{ content: 'Hello' }, { content: 'Connection lost' }]);
});

test('a window that is opened during a turn can tell complete reasoning from a comment', () => {
  apply(
    { type: 'text_delta', text: 'Hm', isIntermediate: true, turnId: 'a' },
    { type: 'text_complete', text: 'Hm.', isIntermediate: true, turnId: 'a' },
    { type: 'text_delta', text: 'So', turnId: 'b' },
    { type: 'text_complete', text: 'So.', isIntermediate: true, turnId: 'b' },
  );
  // Turn "a" was streamed as intermediate from its first piece, so it is reasoning. Turn "b" began
  // like an answer and was called intermediate only on completion, so it is a comment.
  expect(session.messages.map(({ isReasoning }) => isReasoning)).toEqual([true, undefined]);
});

test('reasoning that breaks off is not the answer', () => {
  apply({ type: 'text_delta', text: 'Hm', isIntermediate: true }, { type: 'error', message: 'Connection lost' });
  expect(session.messages).toMatchObject([{ content: 'Hm', isIntermediate: true }, { role: 'error' }]);
  // Neither the broken reasoning nor the error counts as a final answer.
  expect(session.lastFinalMessageId).toBeUndefined();
});

test('a text of a sub-agent does not end the text that is still streaming', () => {
  apply(
    { type: 'text_delta', text: 'Hel', turnId: 'a' },
    { type: 'text_complete', text: 'Found it', isIntermediate: true, parentToolUseId: 'task' },
    { type: 'text_delta', text: 'lo', turnId: 'a' },
    { type: 'text_complete', text: 'Hello', turnId: 'a' },
  );
  // The sub-agent's text was completed first and has index 0. The delta and the complete text of
  // the answer carry the same id, although the message is added only at the end.
  const entry = { id: session.messages[1]?.id };
  expect(sent).toMatchObject([
    { delta: 'Hel', entry },
    { text: 'Found it' },
    { delta: 'lo' },
    { text: 'Hello', entry },
  ]);
});

describe('a tool call', () => {
  test('is one message; its input may arrive later, and its result is sent once', () => {
    session.workingDirectory = '/home/ann/shop';
    const file = join(session.workingDirectory, 'a.ts');
    // The second start has the same `toolUseId`, so it updates the first message. The turn id from
    // the first start is kept, although the second has none, and the path is shortened relative to
    // the working directory.
    apply({ ...read, input: {}, turnId: 'a' }, { ...read, input: { file_path: file }, intent: 'Look' });
    expect(sent).toMatchObject([{ toolInput: {} }, { toolInput: { file_path: './a.ts' }, toolIntent: 'Look' }]);
    // Once shortened, this input equals the stored one, and a missing intent does not erase the
    // earlier one. Nothing has changed, so nothing is sent.
    apply({ ...read, input: { file_path: file } });
    expect(sent).toEqual([]);

    // The repeated result is ignored, and so is the empty one, which must not replace "text".
    apply(done, done, { ...done, result: '' });
    expect(sent).toMatchObject([{ type: 'tool_result', result: 'text', timestamp: session.messages[0]?.timestamp }]);
    expect(session.messages).toMatchObject([
      {
        toolInput: { file_path: './a.ts' },
        toolIntent: 'Look',
        toolDisplayMeta: { displayName: 'Read' },
        toolStatus: 'completed',
        toolResult: 'text',
        turnId: 'a',
      },
    ]);
  });

  test('whose result arrives first gets the other fields from its start', () => {
    // The result creates the message. The later start adds the input but must not set the finished
    // call back to running, nor remove the parent that only the result named.
    apply(
      { ...done, toolName: 'Bash', parentToolUseId: 'task' },
      { ...read, toolName: 'Bash', input: { command: 'ls' } },
    );
    expect(session.messages).toMatchObject([
      {
        toolStatus: 'completed',
        toolInput: { command: 'ls' },
        toolDisplayMeta: { displayName: 'Terminal' },
        parentToolUseId: 'task',
      },
    ]);
  });

  test('of a sub-agent ends with the sub-agent, and a late result is still accepted', () => {
    const child = { input: {}, parentToolUseId: 'task' };
    apply(
      { ...read, toolName: 'Task', toolUseId: 'task', input: {} },
      { ...read, ...child },
      { type: 'text_complete', text: 'Found', parentToolUseId: 'task' },
    );
    apply({ ...done, toolName: 'Task', toolUseId: 'task' });
    // The end of the sub-agent closes its open call with an empty result, so that the call does
    // not look as if it were still running.
    expect(sent).toMatchObject([{ toolUseId: 'task' }, { toolUseId: 'read', result: '', parentToolUseId: 'task' }]);
    // The real result replaces the empty one. It names no parent itself, so the parent in the
    // event comes from the stored message.
    apply(done);
    expect(sent).toMatchObject([{ toolUseId: 'read', result: 'text', parentToolUseId: 'task' }]);
  });

  test('of a sub-agent stays in the background when the sub-agent ends', () => {
    apply(
      { ...read, input: {}, parentToolUseId: 'task' },
      done,
      { type: 'shell_backgrounded', toolUseId: 'read', shellId: 's' },
      { ...done, toolName: 'Task', toolUseId: 'task' },
    );
    // A command in the background can outlive the sub-agent that started it, so the end of the
    // parent must not mark it as completed.
    expect(session.messages[0]).toMatchObject({ toolStatus: 'backgrounded' });
  });

  // Exactly 200,000 characters are kept unchanged. With one more, the text is cut to 200,000, and
  // a note gives the original length of 200,001.
  test.each([
    [200_000, 'x'.repeat(200_000)],
    [200_001, `${'x'.repeat(200_000)}\n\n[Truncated for storage: ${(200_001).toLocaleString()} chars total]`],
  ])('with a result of %i characters', (length, shown) => {
    apply({ ...done, result: 'x'.repeat(length) });
    // Compares to a boolean, so that a failure does not print both long texts.
    expect(session.messages[0]?.toolResult === shown).toBe(true);
  });

  test('to a model contains the full id of the model', () => {
    // The short name "haiku" is replaced in the input, so windows show which model is really
    // called.
    apply({ ...read, toolName: 'mcp__session__call_llm', input: { model: 'haiku' } });
    expect(sent).toMatchObject([{ toolInput: { model: 'claude-haiku-4-5-20251001' } }]);
  });
});

describe('a failure', () => {
  const error: TypedError = { code: 'rate_limited', title: 'Busy', message: 'Wait', actions: [], canRetry: true };
  const expired: TypedError = { ...error, code: 'expired_oauth_token' };

  test('is stored and shown', () => {
    apply(
      { type: 'error', message: 'Broken' },
      { type: 'typed_error', error },
      { type: 'typed_error', error: { ...error, title: '', message: '' } },
    );
    // The title and the message are joined with a colon. If both are empty, a general text takes
    // their place, so that the message is not blank.
    expect(session.messages.map(({ content }) => content)).toEqual(['Broken', 'Busy: Wait', 'An error occurred']);
    expect(sent).toMatchObject([{ error: 'Broken' }, { error }, { type: 'typed_error' }]);
  });

  test('whose text mentions an abort is shown while the turn is running', () => {
    apply({ type: 'error', message: 'The upstream request was aborted.' });
    expect(sent).toMatchObject([{ type: 'error' }]);
  });

  test('that reports the abort of a stopped turn is ignored', () => {
    // Texts about an abort are dropped only once the turn has ended. This holds even for an error
    // whose code would otherwise ask for a new sign-in.
    turn.end();
    turn.dispose();
    apply(
      { type: 'error', message: 'Request was aborted.' },
      { type: 'typed_error', error: { ...expired, message: 'AbortError' } },
    );
    expect([sent, session.messages]).toEqual([[], []]);
  });

  test('to sign in leads to a second attempt, unless there was one or the user has stopped the turn', () => {
    // Returning the error is the signal for a second attempt. Nothing is shown or stored yet,
    // because that attempt may succeed.
    expect(apply({ type: 'typed_error', error: expired })).toBe(expired);
    expect([sent, session.messages]).toEqual([[], []]);
    for (const state of [{ authRetryAttempted: true }, { stopRequested: true }]) {
      // The new turn is set in both places, since its events would otherwise be ignored as those
      // of another turn.
      turn = session.turn = Object.assign(new RunningTurn(session.id, turn.outgoing), state);
      expect(apply({ type: 'typed_error', error: expired })).toBeUndefined();
      expect(sent).toMatchObject([{ type: 'typed_error' }]);
    }
  });
});

test('input tokens are replaced by the current size of the context; output tokens and costs are summed', () => {
  const usage = { inputTokens: 100, outputTokens: 10, costUsd: 0.5, cacheReadTokens: 7, contextWindow: 1000 };
  // Only the update reaches the windows; the usage in a `complete` event is added up silently.
  apply({ type: 'complete', usage }, { type: 'usage_update', usage: { inputTokens: 150 } });
  expect(sent).toMatchObject([{ type: 'usage_update', tokenUsage: { inputTokens: 150 } }]);
  apply({ type: 'complete', usage: { inputTokens: 200, outputTokens: 5, costUsd: 0.25 } }, { type: 'complete' });
  // The last input size, 200, replaces 100 and 150. Output is 10 + 5 = 15, the total is 200 + 15 =
  // 215, and the cost is 0.5 + 0.25. The cache count falls from 7 to 0, because the last usage has
  // none, but the context window is kept. The final `complete` without usage changes nothing.
  expect(session.tokenUsage).toEqual({
    inputTokens: 200,
    outputTokens: 15,
    totalTokens: 215,
    contextTokens: 0,
    costUsd: 0.75,
    cacheReadTokens: 0,
    cacheCreationTokens: 0,
    contextWindow: 1000,
  });
});

test('after a compaction, the waiting plan can run', async () => {
  const { rootPath } = session.workspace;
  await setPendingPlanExecution(rootPath, session.id, '/plan.md');
  // The second info mentions compacting in its text but has no `statusType`. The end of a
  // compaction is recognized by that field alone.
  apply(
    { type: 'usage_update', usage: { inputTokens: 9 } },
    { type: 'status', message: 'Making room', statusType: 'compacting' },
    { type: 'info', message: 'Compacted files are skipped' },
    { type: 'info', message: 'Shortened', statusType: 'compaction_complete' },
  );
  // The usage is sent once more just before the end of the compaction is announced.
  expect(sent.slice(1)).toMatchObject([
    { type: 'status', statusType: 'compacting' },
    { type: 'info', message: 'Compacted files are skipped' },
    { type: 'usage_update', tokenUsage: { inputTokens: 9 } },
    { type: 'info', statusType: 'compaction_complete' },
  ]);
  // Of these events only the end of the compaction becomes a message; the others are merely passed
  // on to the windows.
  expect(session.messages).toMatchObject([{ role: 'info', content: 'Shortened' }]);
  // The plan's state is stored asynchronously and `apply` does not wait for it, so it has to be
  // polled.
  await expect.poll(() => getPendingPlanExecution(rootPath, session.id)?.awaitingCompaction).toBe(false);
});

test('a call in the background is marked until it has ended, and gets a result even without output', () => {
  const events: AgentEvent[] = [
    { type: 'shell_backgrounded', toolUseId: 'read', shellId: 's', command: 'npm run dev', turnId: 'a' },
    { type: 'task_progress', toolUseId: 'read', elapsedSeconds: 3 },
  ];
  // The call already has a result when it moves to the background, so its status goes back from
  // completed to backgrounded.
  apply({ ...read, input: {} }, done);
  apply(...events);
  expect(sent).toMatchObject(events.map((event) => ({ ...event, sessionId: session.id })));
  expect(session.messages).toMatchObject([{ toolStatus: 'backgrounded', shellId: 's', elapsedSeconds: 3 }]);
  const ended = { type: 'task_ended', toolUseId: 'read', isError: true } as const;
  // The end is reported twice, but the call is no longer in the background the second time, so one
  // result is sent.
  apply(ended, ended);
  expect(sent).toMatchObject([{ type: 'tool_result', toolUseId: 'read', isError: true }]);
  expect(session.messages).toMatchObject([{ toolStatus: 'completed' }]);
});

test('when a source is activated, windows get the message as the user wrote it', () => {
  // The tag has no closing part here, yet it is removed, together with the space before it.
  apply({ type: 'source_activated', sourceSlug: 'linear', originalMessage: 'Hello <system-reminder>' });
  expect(sent).toMatchObject([{ type: 'source_activated', sourceSlug: 'linear', originalMessage: 'Hello' }]);
});

test('events of an ended turn are ignored', () => {
  // The new turn has the same session and the same outgoing message, so the old one can be told
  // apart only as an object, not by its message id.
  session.turn = new RunningTurn(session.id, turn.outgoing);
  apply({ type: 'text_complete', text: 'Late' }, done);
  expect([sent, session.messages]).toEqual([[], []]);
});
