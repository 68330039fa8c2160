/*
 * Runs an agent against a scripted model and stops its turn at different moments: while text
 * streams, after the runtime has died, during a permission question, and before the runtime has
 * started. The stop is called in the `readTurn` callback, in the permission handler or right after
 * `chat`, so an event or a call sets its moment and not a timer. The tests then compare the last
 * events, the processes that still carry the session's folder in their environment, and the
 * history that the model receives with a later message.
 */
import { afterAll, describe, expect, onTestFinished, test } from 'vitest';
import { endProcessesWith } from '../../utils/index.ts';
import { recordLog } from '../../utils/test-log.ts';
import { createTestAgent, findProcessesOf, historyAt, prepareFakeModel, readTurn } from './test-agent.ts';

const provider = await prepareFakeModel();
afterAll(() => provider.close());

describe('a stop ends the turn and all its processes at once', () => {
  const ending = [{ type: 'status', message: 'Interrupted' }, expect.objectContaining({ type: 'complete' })];

  test('during a text, and both sides keep the text so far', async () => {
    // Fifty pieces with 100 ms between them last about five seconds, so a stop at the first piece
    // falls well inside the reply.
    provider.use({
      when: 'Tell a story',
      reply: { text: 'Once there was a river'.repeat(20), pieces: 50, delayMs: 100 },
    });
    const { agent, folder } = createTestAgent();
    const events = await readTurn(agent.chat('Tell a story'), ({ type }) => {
      if (type === 'text_delta') agent.forceAbort();
    });
    expect(events.slice(-3)).toEqual([expect.objectContaining({ text: expect.stringMatching(/^Once/) }), ...ending]);
    expect(findProcessesOf(folder)).toEqual([]);
    // This turn only makes the agent send its history again. The slice leaves out what follows the
    // interruption, such as the new question itself.
    await readTurn(agent.chat('What did you say?'));
    expect(historyAt(provider, 'What did you say?').slice(0, 3)).toEqual([
      'Tell a story',
      expect.stringMatching(/^Once/),
      '[Request interrupted by user]',
    ]);
  });

  test('when the runtime has died just before, as when the whole application ends', async () => {
    provider.use({ when: 'Count slowly', reply: { text: 'one two three'.repeat(20), pieces: 50, delayMs: 100 } });
    const { agent, folder } = createTestAgent();
    const events = await readTurn(agent.chat('Count slowly'), ({ type }) => {
      if (type !== 'text_delta') return;
      endProcessesWith(`ZORVA_SESSION_DIR=${folder}`);
      // Blocks this process, so that it does not notice the runtime's end before it writes to the runtime.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
      agent.forceAbort();
    });
    expect(events.slice(-2)).toEqual(ending);
  });

  test('during a question, and the source code that the runtime then writes is not logged', async () => {
    const log = recordLog('debug');
    provider.use({ when: 'Make it', reply: { tool: { name: 'Bash', input: { command: 'touch made' } } } });
    const { agent } = createTestAgent({ permissionMode: 'ask' });
    let stopped: Promise<void> | undefined;
    // The handler returns at once and keeps the promise, so the test can wait for the stop after
    // the turn has been read.
    agent.onPermissionRequest = () => void (stopped = agent.abort());
    expect((await readTurn(agent.chat('Make it'))).slice(-2)).toEqual(ending);
    await stopped;
    expect(log.filter(([text]) => text === 'The runtime wrote:')).toEqual([]);
  });

  test('before the runtime has started, and the message is kept for the next turn', async () => {
    const { agent, folder } = createTestAgent();
    const events = readTurn(agent.chat('Use tabs'));
    agent.forceAbort('redirect');
    // No "Interrupted" status comes here, unlike in the other stops.
    expect(await events).toEqual([{ type: 'complete' }]);
    expect(findProcessesOf(folder)).toEqual([]);
    // A command that is stopped in the same way is not kept: the history below joins "Use tabs"
    // and "Now begin" without "/compact".
    const command = readTurn(agent.chat('/compact'));
    agent.forceAbort('redirect');
    await command;
    await readTurn(agent.chat('Now begin'));
    expect(historyAt(provider, 'Now begin')).toEqual(['Use tabs\n\nNow begin']);
  });
});

test('a background command of an earlier turn survives the stop of a later turn', async () => {
  const { agent, folder } = createTestAgent();
  // The test leaves a process running on purpose, so it is ended here even if an expectation
  // fails.
  onTestFinished(() => endProcessesWith(`ZORVA_SESSION_DIR=${folder}`));
  provider.use({
    when: 'Serve',
    reply: [{ tool: { name: 'Bash', input: { command: 'sleep 4321', run_in_background: true } } }, { text: 'Served' }],
  });
  const events = await readTurn(agent.chat('Serve'));
  expect(events).toContainEqual(expect.objectContaining({ type: 'shell_backgrounded', command: 'sleep 4321' }));
  await readTurn(agent.chat('!slow This takes a while'), ({ type }) => {
    if (type === 'text_delta') agent.forceAbort();
  });
  expect(findProcessesOf(folder)).toContain('sleep\u00004321\0');
});
