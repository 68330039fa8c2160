/*
 * Plays whole turns of a test agent against a fake model provider and compares the events that
 * come out when something breaks: the connection, the key, the stored conversation, a
 * configuration file or the program itself. Rules given to `provider.use` decide how the model
 * answers, and `readTurn` collects the events of one turn. The tests share the provider, the home
 * folder, the provider patience and the `program` object. Their order therefore counts: the test
 * of a missing program leaves its path in `program`, and the test after it takes it out.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { setProviderPatience } from '../core/provider-patience.ts';
import { addConnection, createTestAgent, historyAt, prepareFakeModel, readTurn } from './test-agent.ts';

/**
 * Hoisted, because vitest moves `vi.mock` above the imports and its factory refers to this object.
 * While it is empty, the agent starts its usual program.
 */
const program = vi.hoisted((): { executable?: string } => ({}));
vi.mock(import('../core/claude-options.ts'), async (importOriginal) => {
  const original = await importOriginal();
  return {
    ...original,
    // `program` is spread last and at each call, so a path that a test sets later still replaces
    // the real one.
    getDefaultOptions: async (env) => ({ ...(await original.getDefaultOptions(env)), ...program }),
  };
});

const provider = await prepareFakeModel();
afterAll(() => provider.close());
// With 0, an answer that breaks off ends the turn with an error at once. Tests that expect a wait
// raise the value and put 0 back in `onTestFinished`, which also runs after a failed test.
setProviderPatience(0);

/**
 * Used with `toEqual`, so the list must match in full: a second error, or any event after
 * `complete`, fails the test.
 */
const failed = (error: object) => [
  { type: 'typed_error', error: expect.objectContaining(error) },
  expect.objectContaining({ type: 'complete' }),
];

describe('each failure is reported once', () => {
  // The first column is the test's name and also the message that is sent. In the last four rows
  // this text makes the fake provider fail, for example `!status 402`, which must be reported as
  // `billing_error`. The first three rows fail because of their connection instead.
  test.each([
    ['a wrong key', 'invalid_api_key', { connectionSlug: 'wrong-key' }],
    ['no key', 'invalid_credentials', { connectionSlug: 'unknown' }],
    ['no network', 'network_error', { connectionSlug: 'nobody-there' }],
    ['!status 402', 'billing_error', {}],
    ['!status 429', 'rate_limited', {}],
    ['!status 529', 'service_error', {}],
    ['!cut', 'network_error', {}],
  ])('%s: %s', async (message, code, config) => {
    await addConnection('wrong-key', provider.url, 'wrong');
    // Nothing is expected to listen on this local port, so the connection fails without leaving
    // the machine. The slug `unknown` is deliberately not added, so that no key is found for it.
    await addConnection('nobody-there', 'http://127.0.0.1:9', 'key');
    const { agent } = createTestAgent({}, config);
    const events = await readTurn(agent.chat(message));
    expect(events.filter(({ type }) => !type.startsWith('text'))).toEqual(failed({ code }));
  });

  test('an empty message', async () => {
    const { agent } = createTestAgent();
    // White space alone counts as empty. It gives a plain `error` and not a `typed_error`, so
    // `failed` does not fit here.
    const ending = [{ type: 'error', message: 'Cannot send empty message' }, { type: 'complete' }];
    expect(await readTurn(agent.chat(' \n'))).toEqual(ending);
  });
});

test('an answer that breaks off after a complete part is continued, and leaves no running call', async () => {
  setProviderPatience(1000);
  onTestFinished(() => setProviderPatience(0));
  const tool = { name: 'Bash', input: { command: 'echo river' } };
  // The pause lets the runtime read the complete text before the connection is closed. Otherwise it repeats the request.
  provider.use({ when: 'Count', reply: { text: 'One', pieces: 2, delayMs: 700, tool, cutAfter: 3 }, times: 1 });
  // The agent asks for the rest with a message that starts with this sentence, so this rule
  // answers only the continuation.
  provider.use({ when: /^The connection was lost/, reply: { text: 'Two' } });
  const events = await readTurn(createTestAgent().agent.chat('Count'));
  // The list must have this exact length. The call of Bash had started when the connection broke,
  // so it needs a `tool_result` with an error; without one it would look as if it were still
  // running.
  expect(events.filter(({ type }) => type !== 'text_delta' && type !== 'usage_update')).toMatchObject([
    { type: 'text_complete', text: 'One', isIntermediate: true },
    { type: 'tool_start', toolName: 'Bash' },
    { type: 'status', statusType: 'waiting' },
    { type: 'tool_result', isError: true },
    { type: 'text_complete', text: 'Two' },
    { type: 'complete' },
  ]);
});

test('a long answer that breaks off twice is continued both times', async () => {
  setProviderPatience(500);
  onTestFinished(() => setProviderPatience(0));
  // The runtime repeats the request by itself only if no part, such as the reasoning, was complete.
  const broken = { thinking: 'Hm', text: 'Long ago', pieces: 2, delayMs: 500, cutAfter: 3 };
  provider.use({ when: /^The connection was lost/, reply: { text: 'The end' } });
  // Both rules match a continuation, and this later one wins until its two uses are spent. So
  // "Tell all" breaks off, the first continuation breaks off too, and the second one gets "The
  // end".
  provider.use({ when: /^Tell all|^The connection was lost/, reply: broken, times: 2 });
  const events = await readTurn(createTestAgent().agent.chat('Tell all'));
  expect(events.filter(({ type }) => /status|error|text_complete/.test(type))).toMatchObject([
    { statusType: 'waiting' },
    { statusType: 'waiting' },
    { text: 'The end' },
  ]);
});

test('a text that broke off is not reported as complete when the user stops the turn during the wait', async () => {
  // The abort below hangs on the `waiting` event. With a patience of 0 that event would not come,
  // as the `!cut` row above shows.
  setProviderPatience();
  onTestFinished(() => setProviderPatience(0));
  provider.use({ when: 'Tell me', reply: { text: 'Long ago', cutAfter: 2, delayMs: 100 } });
  const { agent } = createTestAgent();
  const events = await readTurn(agent.chat('Tell me'), (event) => {
    if (event.type === 'status' && event.statusType === 'waiting') agent.forceAbort();
  });
  // Proves that some text had arrived. Otherwise the next check would also pass for a turn without
  // any text.
  expect(events.map(({ type }) => type)).toContain('text_delta');
  expect(events.map(({ type }) => type)).not.toContain('text_complete');
});

test('a conversation that the runtime has lost continues with its latest messages', async () => {
  const onSdkSessionIdCleared = vi.fn();
  // No conversation is stored under this id, so the runtime cannot resume it and the agent has to
  // start a new one from the recovery messages.
  const { agent } = createTestAgent(
    { sdkSessionId: '11111111-1111-4111-8111-111111111111' },
    { onSdkSessionIdCleared, getRecoveryMessages: () => [{ type: 'user', content: 'My name is Ann' }] },
  );
  const events = await readTurn(agent.chat('Who am I?'));
  expect(events[0]).toEqual({ type: 'info', message: 'Session expired, restoring context...' });
  expect(events.map(({ type }) => type)).not.toContain('typed_error');
  expect(onSdkSessionIdCleared).toHaveBeenCalledOnce();
  const [request] = provider.requests.filter(({ turn }) => turn?.userText === 'Who am I?');
  // The earlier message travels inside the request as a labelled line, while the user's text stays
  // "Who am I?".
  expect(JSON.stringify(request?.body)).toContain('[User]: My name is Ann');
  await readTurn(agent.chat('And now?'));
  // The second turn continues the new conversation. If the agent had started afresh again, the
  // first question would be missing here.
  expect(historyAt(provider, 'And now?')).toEqual(['Who am I?', 'ok', 'And now?']);
});

test('the summary for a new conversation is kept when the turn is stopped', async () => {
  const { agent } = createTestAgent(
    { sdkSessionId: '11111111-1111-4111-8111-111111111111' },
    { getRecoveryMessages: () => [{ type: 'user', content: 'My name is Bob' }] },
  );
  await readTurn(agent.chat('Stop here'), ({ type }) => {
    // Stops the turn at the notice about the restored context, before any answer. The summary must
    // then go out with the next message.
    if (type === 'info') agent.forceAbort('redirect');
  });
  await readTurn(agent.chat('And who am I?'));
  const [request] = provider.requests.filter(({ turn }) => turn?.userText.includes('And who am I?'));
  expect(JSON.stringify(request?.body)).toContain('[User]: My name is Bob');
});

test('a file that the provider refuses is removed from the conversation', async () => {
  const message = 'Could not process image';
  // Refuses one request only, so the turn after it shows whether the conversation is usable again.
  provider.use({ when: 'Look at this', reply: { status: 400, message }, times: 1 });
  const { agent } = createTestAgent();
  await readTurn(agent.chat('Hello'));
  const storedPath = '/stored/a.png';
  const image = {
    type: 'image',
    path: 'a.png',
    name: 'a.png',
    mimeType: 'image/png',
    base64: 'R0lG',
    size: 3,
  } as const;
  const refusal = await readTurn(agent.chat('Look at this', [{ ...image, storedPath }]));
  expect(refusal).toEqual(failed({ code: 'invalid_request' }));
  await readTurn(agent.chat('Then without it'));
  // The refused message has no answer, so it stands joined with the next one. Only its image is
  // gone: the text remains, and so does the stored path, which the checks below look for.
  expect(historyAt(provider, 'Then without it')).toEqual(['Hello', 'ok', 'Look at this\n\nThen without it']);
  const request = JSON.stringify(provider.requests.at(-1)?.body);
  expect(request).toContain(storedPath);
  expect(request).not.toContain('"type":"image"');
});

test('a damaged configuration file of the runtime is repaired', async () => {
  const { agent } = createTestAgent();
  await readTurn(agent.chat('Hello'));
  // The JSON stops in the middle of an entry, as after an interrupted write, so it cannot be
  // parsed.
  writeFileSync(`${homedir()}/.claude.json`, '{ "numStartups": ');
  const events = await readTurn(agent.chat('Hello again'));
  expect(events[0]).toEqual({ type: 'info', message: 'Repairing configuration file...' });
  expect(events).toContainEqual(expect.objectContaining({ type: 'text_complete', text: 'ok' }));
});

test('a missing program', async () => {
  program.executable = '/nowhere/bun';
  const { agent } = createTestAgent();
  expect(await readTurn(agent.chat('Hello'))).toEqual(failed({ title: 'エージェントを起動できません' }));
});

test('a call with an invalid path does not break the conversation, and a stored one makes it start again', async () => {
  // The test before this one has left a path without a program here.
  delete program.executable;
  const read = (file_path: unknown) => ({ tool: { name: 'Read', input: { file_path } } });
  // The first call has an object where a path belongs, and the second a proper path to a missing
  // file. That second path is the mark by which the stored conversation is changed below.
  provider.use({ when: 'Read oddly', reply: [read({ name: 'a' }), read('/nowhere'), { text: 'Done' }] });
  const { agent } = createTestAgent();
  await readTurn(agent.chat('Read oddly'));
  const told = async () =>
    (await readTurn(agent.chat('!say hi'))).filter(({ type }) => /info|error|text_complete/.test(type));
  expect(await told()).toMatchObject([{ text: 'hi' }]);

  // Puts the invalid input straight into the stored conversations. The quotes belong to the
  // searched text, so the string `"/nowhere"` becomes an object and each line stays valid JSON.
  const projects = join(homedir(), '.claude', 'projects');
  for (const name of readdirSync(projects, { recursive: true, encoding: 'utf8' })) {
    const file = join(projects, name);
    if (name.endsWith('.jsonl'))
      writeFileSync(file, readFileSync(file, 'utf8').replaceAll('"/nowhere"', '{"name":"a"}'));
  }
  expect(await told()).toMatchObject([{ message: 'Session expired, restoring context...' }, { text: 'hi' }]);
});
