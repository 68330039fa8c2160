import { expect, test } from 'vitest';
import type { Message, Session } from '../../shared/types.ts';
import { type EventOfSession, processEvent } from './processor.ts';

type Event = EventOfSession extends infer Each ? (Each extends unknown ? Omit<Each, 'sessionId'> : never) : never;

const user = (id: string, timestamp: number): Message => ({ id, role: 'user', content: id, timestamp });
const call = (toolUseId: string, more = {}): Event => ({
  type: 'tool_start',
  toolUseId,
  toolName: 'Bash',
  toolInput: {},
  ...more,
});
const result = (toolUseId: string, more = {}): Event => ({
  type: 'tool_result',
  toolUseId,
  toolName: 'Bash',
  result: 'done',
  ...more,
});

const working: Session = {
  id: 's',
  workspaceId: 'w',
  workspaceName: '',
  lastMessageAt: 1,
  isProcessing: true,
  messages: [user('ask', 1)],
};

const after = (events: Event[], session = working) =>
  events.reduce((state, event) => processEvent(state, { ...event, sessionId: 's' }), session);
const contents = ({ messages }: Session) => messages.map(({ content }) => content);

test('pieces grow one message, the whole text replaces them, and other messages stay the same objects', () => {
  const streaming = after([
    { type: 'text_delta', delta: 'He' },
    { type: 'text_delta', delta: 'l' },
  ]);
  expect(streaming.messages[1]).toMatchObject({ content: 'Hel', isStreaming: true });
  const done = after([{ type: 'text_complete', text: 'Hello', timestamp: 5 }], streaming);
  expect(done.messages[1]).toMatchObject({ id: streaming.messages[1]?.id, content: 'Hello', timestamp: 5 });
  expect(done.messages[0]).toBe(working.messages[0]);
  expect(working.messages).toHaveLength(1);
});

test('the pieces of a new attempt take the place of those that broke off', () => {
  const session = after([
    { type: 'text_delta', delta: 'Hello, ', turnId: 'a' },
    { type: 'text_delta', delta: 'Hel', turnId: 'b' },
    { type: 'text_delta', delta: 'lo', turnId: 'b' },
  ]);
  expect(contents(session)).toEqual(['ask', 'Hello']);
});

test('an answer does not overwrite the finished text before it', () => {
  const session = after([
    { type: 'text_complete', text: 'Looking', isIntermediate: true, turnId: 't' },
    { type: 'text_complete', text: 'Found', turnId: 't' },
  ]);
  expect(contents(session)).toEqual(['ask', 'Looking', 'Found']);
});

test.each<[string, Event[]]>([
  ['in mid-text', [{ type: 'text_delta', delta: 'Ha' }]],
  ['before the first piece', []],
])('a stop %s leaves the text once, before its notice, and nothing running', (_, before) => {
  const session = after([
    ...before,
    { type: 'interrupted', message: { id: 'n', role: 'info', content: 'Stopped', timestamp: Date.now() + 9 } },
    { type: 'text_delta', delta: 'lf' },
    { type: 'text_complete', text: 'Half', timestamp: 1 },
    { type: 'status', message: 'Interrupted' },
    { type: 'complete' },
  ]);
  expect(contents(session)).toEqual(['ask', 'Half', 'Stopped']);
  expect(session).toMatchObject({ isProcessing: false, currentStatus: undefined });
});

test('a message that waits keeps the session working, and its turn closes the one before', () => {
  const own = { ...user('own', 9), content: 'next', isPending: true };
  const message = user('next', 7);
  const queued = after([{ type: 'user_message', status: 'queued', message, optimisticMessageId: 'own' }], {
    ...working,
    messages: [...working.messages, own],
  });
  expect(queued).toMatchObject({ isProcessing: true, messages: [{}, { id: 'next', timestamp: 7, isQueued: true }] });
  const next = after(
    [
      { type: 'text_delta', delta: 'Late' },
      { type: 'status', message: 'Interrupted' },
      { type: 'user_message', status: 'processing', message },
      { type: 'user_message', status: 'queued', message },
    ],
    queued,
  );
  expect(next.messages).toMatchObject([{}, { content: 'Late', isStreaming: false }, { id: 'next', isQueued: false }]);
});

test('the same words sent twice are two messages', () => {
  const message = { ...user('again', 2), content: 'ask' };
  expect(contents(after([{ type: 'user_message', status: 'accepted', message }]))).toEqual(['ask', 'ask']);
});

test.each<[string, Event[], Partial<Message>[]]>([
  [
    'announced twice',
    [call('a'), call('a', { toolInput: { n: 1 } })],
    [{ toolInput: { n: 1 }, toolStatus: 'executing' }],
  ],
  ['answered before it is announced', [result('a'), call('a')], [{ toolInput: {}, toolStatus: 'completed' }]],
  [
    'with a picture',
    [call('a'), result('a', { fileResult: { kind: 'picture' } })],
    [{ toolResult: 'done', fileResult: { kind: 'picture' } }],
  ],
  [
    'with an output that was saved to a file',
    [call('a'), result('a', { isError: true, result: 'Full output saved to x' })],
    [{ isError: false, errorCode: 'response_too_large' }],
  ],
  [
    'of a sub-agent that has finished',
    [call('t', { toolName: 'Task' }), call('a', { parentToolUseId: 't' }), result('t')],
    [{ toolResult: 'done' }, { toolStatus: 'completed', toolResult: '' }],
  ],
  [
    'in the background when the turn ends',
    [call('a'), call('b'), { type: 'shell_backgrounded', toolUseId: 'a', shellId: '1' }, { type: 'complete' }],
    [{ toolStatus: 'backgrounded', shellId: '1' }, { toolStatus: 'completed' }],
  ],
  [
    'open when the turn fails',
    [call('a'), call('b'), result('a'), { type: 'error', error: 'Broken' }],
    [{ toolResult: 'done' }, { toolStatus: 'error', toolResult: 'Error occurred' }, { role: 'error' }],
  ],
])('a tool call %s', (_, events, expected) => expect(after(events).messages.slice(1)).toMatchObject(expected));

test('the end of a compaction takes the place of its status line', () => {
  const session = after([
    { type: 'status', message: 'Compacting', statusType: 'compacting' },
    { type: 'info', message: 'Compacted', statusType: 'compaction_complete' },
  ]);
  expect(session).toMatchObject({ currentStatus: undefined, messages: [{}, { role: 'info', content: 'Compacted' }] });
});

test('a sign-in request ends once, and shows where the source leads until then', () => {
  const message = { ...user('r', 2), role: 'auth-request', authRequestId: 'r', authStatus: 'pending' } as const;
  const session = after(
    [
      { type: 'auth_address_changed', requestId: 'r', sourceUrl: 'https://new.example', error: 'Moved' },
      { type: 'auth_completed', requestId: 'r', success: false, error: 'No' },
      { type: 'auth_completed', requestId: 'r', success: true },
    ],
    { ...working, messages: [message] },
  );
  expect(session.messages).toMatchObject([
    { authStatus: 'failed', authError: 'No', authSourceUrl: 'https://new.example' },
  ]);
});
