/*
 * Checks how an agent's callbacks change a session: what a new conversation is told, when the
 * runtime's id is stored, where a warning stands in the answer, and who is warned of a damaged
 * file. The tests set `messages`, `turn` and `agent` by hand, because a warning is added only
 * while the session has a turn and the calling agent is its own.
 */
import type { Message } from '@zorva-agent/core';
import { groupMessagesByTurn } from '@zorva-agent/ui/chat/turn-utils.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { applyAgentEvent } from '../conversation/agent-events.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { loadStored, TestAgent, TestWorkspace } from '../session/test-session.ts';
import { connectAgent, createConversationCallbacks } from './agent-callbacks.ts';

test('a new conversation of the runtime starts with the last six messages before the current one', async () => {
  const session = await new TestWorkspace().addSession('s');
  const say = (id: string, fields: Partial<Message> = {}): Message => {
    return { id, role: 'user', content: id, timestamp: 1, ...fields };
  };
  session.messages = [
    ...['1', '2', '3', '4', '5'].map((id) => say(id)),
    say('thought', { role: 'assistant', isIntermediate: true }),
    say('Bash', { role: 'tool' }),
    ...['6', '7'].map((id) => say(id, { role: 'assistant' })),
    say('asked now'),
    say('waiting', { isQueued: true }),
  ];
  const outgoing = { messageId: 'asked now', text: '' };
  session.turn = new RunningTurn(session.id, outgoing);
  const told = createConversationCallbacks(session).getRecoveryMessages?.();
  // The intermediate, tool, queued and current messages are left out before the cut to six. If the
  // cut came first, fewer than six would remain.
  expect(told?.map(({ content }) => content)).toEqual(['2', '3', '4', '5', '6', '7']);
});

test("the id of the runtime's conversation is saved at once", async () => {
  const session = await new TestWorkspace().addSession('s');
  // The fake timers prevent every delayed write. So the test fails unless the id is written immediately.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  createConversationCallbacks(session).onSdkSessionIdUpdate?.('id-1');
  vi.useRealTimers();
  await expect.poll(() => loadStored(session)?.sdkSessionId).toBe('id-1');
});

test('the answer continues below a warning, so that no running call is shown as finished', async () => {
  const session = await new TestWorkspace().addSession('s');
  const agent = new TestAgent(session);
  onTestFinished(() => agent.dispose());
  session.messages = [{ id: 'question', role: 'user', content: '', timestamp: 1 }];
  const turn = new RunningTurn(session.id, { messageId: 'question', text: '' });
  session.turn = turn;
  session.agent = agent;
  // Without the third argument the list of sessions is empty. Only the blame for a damaged file
  // needs it.
  connectAgent(session, agent);
  agent.onFolderMissing?.('/gone');
  applyAgentEvent(session, turn, { type: 'tool_start', toolName: 'Bash', toolUseId: 'call', input: {} });
  const shown = groupMessagesByTurn(session.messages);
  // The warning forms a group of its own between question and answer. The call has started but has
  // no result yet, so the group below must still be incomplete.
  expect(shown).toMatchObject([{ type: 'user' }, { type: 'system' }, { type: 'assistant', isComplete: false }]);
});

// In the first row the command contains both `shop` and `config.json`, the last two parts of the
// path, so only `one` is blamed. `node tidy.js` names neither, so both running turns are suspects.
// The file of the last row is one that the application writes too, so without a call that names it
// nobody is warned.
test.each([
  ['of the source that one turn has written', 'sources/shop/config.json', 'echo > sources/shop/config.json', ['one']],
  ['that a script may have damaged', 'sources/shop/config.json', 'node tidy.js', ['one', 'two']],
  ['that the application has written', 'config.json', 'node tidy.js', []],
])('of two working sessions, those that may have damaged a file %s are warned', async (_, file, command, told) => {
  const workspace = new TestWorkspace();
  const sessions = await Promise.all(['one', 'two'].map((id) => workspace.addSession(id)));
  for (const session of sessions) {
    const agent = new TestAgent(session);
    onTestFinished(() => agent.dispose());
    // `npm test` names no file in any row, so `two` is warned only when no call at all names the
    // file.
    const toolInput = { command: session.id === 'one' ? command : 'npm test' };
    // The call has to stand after the question, because only messages after the one being answered
    // are searched.
    session.messages = [
      { id: 'question', role: 'user', content: '', timestamp: 1 },
      { id: 'call', role: 'tool', content: '', timestamp: 2, toolInput },
    ];
    session.turn = new RunningTurn(session.id, { messageId: 'question', text: '' });
    session.agent = agent;
    connectAgent(session, agent, () => workspace.registry.all());
  }
  // Both agents report the same file, and each callback decides for its own session alone.
  for (const { agent } of sessions) agent?.onConfigValidationError?.(file, ['Broken']);
  const warned = sessions.filter(({ messages }) => messages.some(({ infoLevel }) => infoLevel === 'warning'));
  expect(warned.map(({ id }) => id)).toEqual(told);
});
