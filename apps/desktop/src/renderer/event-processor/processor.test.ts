/*
 * Feeds sequences of events to `processEvent`, starting from a session that is processing and has
 * one user message, and checks the resulting messages and status. Each test passes the state from
 * one event to the next, so the order within a list matters.
 */
import { expect, test } from 'vitest';
import type { Message, Session } from '../../shared/types.ts';
import { type EventOfSession, processEvent } from './processor.ts';
import { testSession } from './test-session.ts';

/**
 * Takes the union apart before removing `sessionId`, so that each kind of event keeps its own
 * fields. `after` puts the id back.
 */
type Event = EventOfSession extends infer Each ? (Each extends unknown ? Omit<Each, 'sessionId'> : never) : never;

/**
 * The id doubles as the content, so the expected lists of contents can name messages by id.
 */
const user = (id: string, timestamp: number): Message => ({ id, role: 'user', content: id, timestamp });
const text = (id: string, timestamp: number, content: string, more = {}): Message => ({
  id,
  role: 'assistant',
  content,
  timestamp,
  ...more,
});
const isStreaming = true;

const working = testSession('s', { isProcessing: true, messages: [user('ask', 1)] });

const after = (events: Event[], session = working) =>
  events.reduce((state, event) => processEvent(state, { ...event, sessionId: 's' }), session);
const contents = ({ messages }: Session) => messages.map(({ content }) => content);

test('pieces of text extend one message, the complete text replaces it, and other messages stay the same objects', () => {
  // Only the first piece carries an `entry`, which already contains its text. The second has just
  // the delta: `He` and `l` give `Hel`.
  const streaming = after([
    { type: 'text_delta', delta: 'He', entry: text('a', 2, 'He', { isStreaming }) },
    { type: 'text_delta', delta: 'l' },
  ]);
  expect(streaming.messages[1]).toMatchObject({ content: 'Hel', isStreaming });
  // The complete text has a later timestamp, 5 instead of 2, and still replaces the streamed
  // message because the id is the same.
  const done = after([{ type: 'text_complete', text: 'Hello', entry: text('a', 5, 'Hello') }], streaming);
  expect(done.messages).toEqual([working.messages[0], text('a', 5, 'Hello')]);
  // Compares identity, not content: a message that an event does not touch must remain the same
  // object. The next line shows that the original session was not modified.
  expect(done.messages[0]).toBe(working.messages[0]);
  expect(working.messages).toHaveLength(1);
});

test('a text that ends after a stop is placed before the notice, and no status line is left', () => {
  const session = after([
    { type: 'text_delta', delta: 'Ha', entry: text('a', 2, 'Ha', { isStreaming }) },
    { type: 'interrupted', message: { id: 'n', role: 'info', content: 'Stopped', timestamp: 9 } },
    { type: 'text_delta', delta: 'lf' },
    { type: 'text_complete', text: 'Half', entry: text('a', 2, 'Half') },
    { type: 'status', message: 'Interrupted' },
    { type: 'complete' },
  ]);
  expect(contents(session)).toEqual(['ask', 'Half', 'Stopped']);
  expect(session).toMatchObject({ isProcessing: false, currentStatus: undefined });
});

test('a waiting message keeps the session processing, and its turn begins without the old status', () => {
  const own = { ...user('own', 9), content: 'next', isPending: true };
  const message = user('next', 7);
  // The page's own copy, `own` at time 9, is linked by `optimisticMessageId`. The confirmed
  // message takes its place with the id `next` and the time 7. The expected array also fixes the
  // length, so a leftover copy would fail.
  const queued = after([{ type: 'user_message', status: 'queued', message, optimisticMessageId: 'own' }], {
    ...working,
    messages: [...working.messages, own],
  });
  expect(queued).toMatchObject({ isProcessing: true, messages: [{}, { id: 'next', timestamp: 7, isQueued: true }] });
  const next = after(
    [
      { type: 'status', message: 'Interrupted' },
      { type: 'user_message', status: 'processing', message },
      { type: 'user_message', status: 'queued', message },
    ],
    queued,
  );
  expect(next.messages).toMatchObject([{}, { id: 'next', isQueued: false }]);
  expect(next.currentStatus).toBeUndefined();
});

test('the same words sent twice are two messages', () => {
  // The id is new and no `optimisticMessageId` links it to an earlier message, so equal words
  // alone must not merge the two.
  const message = { ...user('again', 2), content: 'ask' };
  expect(contents(after([{ type: 'user_message', status: 'accepted', message }]))).toEqual(['ask', 'ask']);
});

test('an output that was saved to a file is not shown as an error', () => {
  // The wording matters, because `excuseLongOutput` recognizes a saved output by this phrase.
  const toolResult = 'Full output saved to x';
  const entry: Message = { id: 'c', role: 'tool', content: '', timestamp: 2, toolResult, isError: true };
  const session = after([{ type: 'tool_result', toolUseId: 'c', toolName: 'Bash', result: toolResult, entry }]);
  expect(session.messages[1]).toMatchObject({ isError: false, errorCode: 'response_too_large' });
});

test('while the provider is waited for, the turn says so, until the model continues', () => {
  const waiting = { type: 'status', message: 'Waiting', statusType: 'waiting' } as const;
  // Sending the status twice shows that it changes only `currentStatus` and adds no message,
  // however often it comes.
  const session = after([waiting, waiting]);
  expect(session).toMatchObject({ currentStatus: { message: 'Waiting' }, messages: working.messages });
  const delta = { type: 'text_delta', delta: 'He', entry: text('a', 2, 'He', { isStreaming }) } as const;
  expect(after([delta], session).currentStatus).toBeUndefined();
});

test('the notice of a finished compaction replaces its status line', () => {
  // The entry becomes a message of its own after `ask`, while the compaction status disappears,
  // which leaves two messages.
  const entry: Message = { id: 'n', role: 'info', content: 'Shortened', timestamp: 2 };
  const session = after([
    { type: 'status', message: 'Making room', statusType: 'compacting' },
    { type: 'info', message: 'Shortened', statusType: 'compaction_complete', entry },
  ]);
  expect(session).toMatchObject({ currentStatus: undefined, messages: [{}, entry] });
  expect(session.messages).toHaveLength(2);
});
