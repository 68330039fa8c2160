/*
 * Sends requests through `interceptFetch` to a fake provider, and checks what the provider
 * receives, what the caller gets back and what is stored for later. The tests share one provider,
 * which is reset before each of them, and each test has its own session folder. Most go through
 * `ask`, which plays the part of the runtime.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { CONFIG_DIR } from '../../directories/index.ts';
import { getLastApiError, toolMetadataStore } from './index.ts';
import { interceptFetch, isApiMessagesUrl } from './intercept.ts';

const provider = await startFakeProvider();
afterAll(() => provider.close());

let sessionDir: string;
beforeEach(() => {
  provider.reset();
  sessionDir = mkdtempSync(join(homedir(), 'session-'));
});

/**
 * Wraps `fetch` anew for every request. Whatever one request leaves for the next, such as labels
 * or errors, must therefore be kept outside the returned function.
 */
function ask(body: string, runId = 'run', headers = {}): Promise<Response> {
  const send = interceptFetch(fetch, { baseUrl: provider.url, sessionDir, runId });
  return send(`${provider.url}/v1/messages?beta=true`, { method: 'POST', headers, body });
}

// The base address has an explicit default port and a trailing slash, and must still match. A host
// that merely begins with the same text must not, and a relative address gives false instead of an
// exception.
test.each([
  ['https://models.example/api/v1/messages?beta=true', true],
  ['https://models.example/api/v1/messages/count_tokens', false],
  ['https://models.example/api/tools/messages?sessionId=1', false],
  ['https://models.example.org/api/v1/messages', false],
  ['/api/v1/messages', false],
])('%s asks the model: %s', (url, isModel) => {
  expect(isApiMessagesUrl(url, 'https://models.example:443/api/')).toBe(isModel);
});

test('a body that is not a JSON object is sent unchanged', async () => {
  await ask('[1.0]  x');
  expect(provider.requests[0]?.body).toBe('[1.0]  x');
});

test('half of an emoji is replaced, because the provider would refuse it', async () => {
  // The slice removes the second half of the surrogate pair. `JSON.stringify` writes the remaining
  // half as an escape, so encoding the body as UTF-8 would not replace it.
  await ask(JSON.stringify({ messages: ['Cut off 😀'.slice(0, -1)] }));
  expect(provider.requests[0]?.body).toEqual({ messages: ['Cut off \ufffd'] });
});

test("the tools' schemas ask for the labels first, depending on the setting", async () => {
  // This tool already has a field named `_intent`. Its own description must survive, although the
  // field moves to the front and becomes required.
  const ownIntent = { type: 'string', description: 'Why this person?' };
  const bash = { name: 'Bash', input_schema: { properties: { command: {} }, required: ['command'] } };
  const find = { name: 'mcp__crm__find', input_schema: { properties: { name: {}, _intent: ownIntent } } };
  // Has no `input_schema`, so it is expected unchanged in both requests.
  const search = { name: 'web_search', type: 'web_search_20250305' };
  const label = { type: 'string', description: expect.stringMatching(/^REQUIRED: /) };
  const asked = (own: object, required: string[], intent: object = label) => {
    const properties = { _displayName: label, _intent: intent, ...own };
    return { properties, required: ['_displayName', '_intent', ...required] };
  };
  const labelledFind = { ...find, input_schema: asked({ name: {} }, [], ownIntent) };

  await ask(JSON.stringify({ tools: [bash, find, search] }));
  mkdirSync(CONFIG_DIR, { recursive: true });
  // The setting changes between two requests of the same process, and the second must already
  // follow it. It takes the labels from `Bash` only; the MCP tool keeps them.
  writeFileSync(join(CONFIG_DIR, 'config.json'), '{"richToolDescriptions":false}');
  await ask(JSON.stringify({ tools: [bash, find, search] }));

  const [rich, plain] = provider.requests.map(({ body }) => body);
  const labelledBash = { ...bash, input_schema: asked({ command: {} }, ['command']) };
  expect(rich).toEqual({ tools: [labelledBash, labelledFind, search] });
  expect(plain).toEqual({ tools: [bash, labelledFind, search] });
  // `toEqual` ignores the order of keys, so the order is checked in the serialized text.
  expect(JSON.stringify(plain)).toMatch(/"properties":\{"_displayName":.*"_intent":.*"name":/);
});

test('the labels are removed from a complete answer, and added again to the next request', async () => {
  const own = { name: 'あん' };
  const labelled = { _displayName: '人を探す', _intent: '電話番号を知るため', ...own };
  // The id contains `../`, and the labels must still be found under exactly this id.
  provider.use({ when: 'Ann', reply: { tool: { id: '../call', name: 'find', input: labelled } } });
  const question = { role: 'user', content: 'Find Ann' };
  const request = JSON.stringify({ messages: [question] });

  const { content } = await (await ask(request)).json();
  expect(content).toEqual([{ type: 'tool_use', id: '../call', name: 'find', input: own }]);
  expect(toolMetadataStore.get('../call', sessionDir)).toMatchObject({
    displayName: '人を探す',
    intent: '電話番号を知るため',
  });

  // `content` no longer has labels here, so they can only come from what was stored during the
  // first request.
  await ask(JSON.stringify({ messages: [question, { role: 'assistant', content }] }));
  expect(JSON.stringify(provider.requests[1]?.body)).toContain(JSON.stringify(labelled));

  // Even without its session folder, a request must still return the answer without labels.
  rmSync(sessionDir, { recursive: true });
  expect((await (await ask(request)).json()).content).toEqual(content);
});

test("the runtime's additions are off only while a skill is loading, also when a sub-agent asks meanwhile", async () => {
  provider.use({ when: 'Tidy', reply: { tool: { name: 'Skill', input: { skill: 'tidy' } } } });
  const answer = await ask(JSON.stringify({ messages: [{ role: 'user', content: 'Tidy' }] }));
  const { content } = JSON.parse(await answer.text());
  const isOff = () => process.env.CLAUDE_CODE_DISABLE_ATTACHMENTS === '1';
  expect(isOff()).toBe(true);
  // This request does not contain the skill call, as when a sub-agent asks, so the additions must
  // stay off. Only the next one, which carries the call in its messages, turns them on again.
  await ask('{"messages":[]}');
  expect(isOff()).toBe(true);
  await ask(JSON.stringify({ messages: [{ role: 'assistant', content }] }));
  expect(isOff()).toBe(false);
});

test("the provider's response is cancelled when the reader stops", async () => {
  // Ten pieces with 50 ms between them keep the answer running long enough for the cancellation to
  // arrive before its end.
  provider.use({ when: 'slow', reply: { text: 'a long answer', pieces: 10, delayMs: 50 } });
  const answer = await ask(JSON.stringify({ stream: true, messages: [{ role: 'user', content: 'slow' }] }));
  await answer.body?.cancel();
  await provider.waitFor(({ state }) => state === 'client-gone');
});

// Null means that the header is absent and the runtime decides for itself. A wait of 20 seconds
// leaves the decision to it, while one of 600 seconds does not.
test.each([
  ['a busy provider', 529, {}, null],
  ['a short wait', 429, { 'retry-after': '20' }, null],
  ['a long wait', 429, { 'retry-after': '600' }, 'false'],
  ['a wrong key', 401, {}, 'false'],
])(
  'the runtime may repeat its request, unless the user has to know at once: %s',
  async (_, status, headers, expected) => {
    provider.use({ when: () => true, reply: { status, headers, message: 'No' } });
    const response = await ask('{}');
    expect(response.headers.get('x-should-retry')).toBe(expected);
    // The body must still be readable by the caller after the interceptor has handled the failure.
    expect(await response.text()).toContain('No');
  },
);

test('a failure can be read by its own run for five minutes, and contains no key', async () => {
  const headers = { 'x-api-key': 'my-key', authorization: 'Bearer my-token' };
  // Contains both keys of the request, the second without its `Bearer` prefix, and a partly masked
  // key that the request never sent. The last can be found only by its form.
  const message = 'Neither my-key nor my-token nor sk-ab***yz is right';
  provider.use({ when: 'first', reply: { status: 401, message } }, { when: 'second', reply: { status: 529 } });
  // The text also serves as the run's id, so each request belongs to a run of its own. They are
  // sent at the same time, and the records of the two failures must not overwrite each other.
  const fail = (text: string) => ask(JSON.stringify({ messages: [{ role: 'user', content: text }] }), text, headers);
  const answers = await Promise.all([fail('first'), fail('second'), fail('third')]);

  // The caller gets the provider's message unchanged; only the stored copy is redacted.
  expect(await answers[0].json()).toMatchObject({ error: { message } });
  const redacted = 'Neither [REDACTED] nor [REDACTED] nor [REDACTED] is right';
  expect(getLastApiError('first')).toMatchObject({ status: 401, message: redacted });
  expect(getLastApiError('second')).toMatchObject({ status: 529, message: 'fake error 529' });
  expect(getLastApiError('third')).toBeNull();

  // An error must be less than five minutes old, so at exactly five minutes it is no longer
  // returned.
  vi.useFakeTimers({ now: Date.now() + 5 * 60_000, toFake: ['Date'] });
  expect(getLastApiError('first')).toBeNull();
  vi.useRealTimers();
});
