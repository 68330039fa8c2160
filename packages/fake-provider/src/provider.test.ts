/*
 * Runs a real fake provider and talks to it over HTTP, as a client would. Each API is described by
 * a `Form`, which knows how to write its requests and how to read its events, so the same tests
 * run for all three. `ask` sends a conversation, reads the whole stream and joins the pieces
 * again. The tests after the shared group cover the choice of rules, and cases that need the
 * format of one API.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest';
import { startFakeProvider } from './index.ts';

/**
 * All tests share this server. The reset before each test keeps rules and recorded requests from
 * leaking into the next one.
 */
const provider = await startFakeProvider({ apiKey: 'right' });
beforeEach(() => provider.reset());
afterAll(() => provider.close());

/** The part of an answer that one streamed event contains. */
interface Piece {
  thinking?: string;
  text?: string;
  /**
   * A fragment of JSON, which can often be parsed only after all pieces are joined.
   */
  toolInput?: string;
}

/** How one API writes its requests and its answers. The same tests run for each API. */
interface Form {
  path: string;
  said: (text: string) => object;
  /**
   * The two messages that a client adds after a tool has run: the model's call and the result.
   */
  toolRound: (result: string) => object[];
  body: (conversation: object[]) => object;
  piece: (data: string) => Piece;
  lastEvent: string;
  /**
   * Only the fields that matter here. `toMatchObject` ignores the others, such as ids and usage.
   */
  document: (text: string) => object;
}

const messages: Form = {
  path: '/v1/messages',
  // The reminders around the text check that they are removed. If one stayed, a comparison with
  // the user's exact text would fail.
  said: (text) => {
    const reminder = { type: 'text', text: '<system-reminder>noise</system-reminder>' };
    return { role: 'user', content: [reminder, { type: 'text', text }, reminder] };
  },
  toolRound: (content) => [
    { role: 'assistant', content: [{ type: 'tool_use', id: 'x' }] },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'x', content }] },
  ],
  body: (conversation) => ({ messages: conversation }),
  // Events without a delta, such as "message_stop", give a piece whose fields are all undefined.
  piece(data) {
    const { delta }: { delta?: { thinking?: string; text?: string; partial_json?: string } } = JSON.parse(data);
    return { thinking: delta?.thinking, text: delta?.text, toolInput: delta?.partial_json };
  },
  lastEvent: '"type":"message_stop"',
  document: (text) => ({ content: [{ type: 'text', text }], stop_reason: 'end_turn' }),
};

const responses: Form = {
  path: '/v1/responses',
  said: (text) => ({ role: 'user', content: [{ type: 'input_text', text }] }),
  toolRound: (output) => [{ type: 'function_call' }, { type: 'function_call_output', output }],
  body: (conversation) => {
    // The context comes last, as a user message of its own. After its removal nothing is left, so
    // it must neither replace the user's text nor set the tool rounds back to zero.
    return { input: [...conversation, responses.said('<environment_context>noise</environment_context>')] };
  },
  piece(data) {
    const { type, delta }: { type: string; delta?: string } = JSON.parse(data);
    // The type has to be checked, because `delta` is a plain string in every kind of delta event.
    if (type === 'response.reasoning_summary_text.delta') return { thinking: delta };
    if (type === 'response.output_text.delta') return { text: delta };
    return type === 'response.function_call_arguments.delta' ? { toolInput: delta } : {};
  },
  lastEvent: '"type":"response.completed"',
  document: (text) => ({ status: 'completed', output: [{ type: 'message', content: [{ text }] }] }),
};

const chat: Form = {
  path: '/chat/completions',
  said: (content) => ({ role: 'user', content }),
  toolRound: (content) => [
    { role: 'assistant', tool_calls: [] },
    { role: 'tool', content },
  ],
  body: (conversation) => ({ messages: conversation }),
  piece(data) {
    interface Delta {
      reasoning_text?: string;
      content?: string;
      tool_calls?: { function: { arguments: string } }[];
    }
    // The end mark "[DONE]" is not JSON, so it must not reach the parser. It is treated like the
    // usage chunk, which has no choices either.
    const chunk: { choices: { delta: Delta }[] } = data === '[DONE]' ? { choices: [] } : JSON.parse(data);
    const delta = chunk.choices[0]?.delta;
    return {
      thinking: delta?.reasoning_text,
      text: delta?.content,
      toolInput: delta?.tool_calls?.[0]?.function.arguments,
    };
  },
  lastEvent: '[DONE]',
  document: (text) => ({ choices: [{ message: { content: text }, finish_reason: 'stop' }] }),
};

/**
 * Fields in `body` win over the defaults, so a test can turn off the stream. `init` replaces whole
 * options: a test that passes `headers` no longer sends the right key.
 */
function post({ path }: Form, body: object, init?: RequestInit): Promise<Response> {
  return fetch(provider.url + path, {
    method: 'POST',
    headers: { 'x-api-key': 'right' },
    body: JSON.stringify({ model: 'm', stream: true, ...body }),
    ...init,
  });
}

async function ask(form: Form, ...conversation: object[]) {
  const stream = await (await post(form, form.body(conversation))).text();
  // Takes the data lines only. The names of the events, which the chat API does not send, are
  // skipped.
  const events = [...stream.matchAll(/^data: (.*)$/gm)].map(([, data = '']) => data);
  const pieces = events.map(form.piece);
  const whole = (key: keyof Piece) => pieces.map((piece) => piece[key] ?? '').join('');
  return { thinking: whole('thinking'), text: whole('text'), toolInput: whole('toolInput'), events };
}

describe.each([messages, responses, chat])('$path', (form) => {
  const { said, body } = form;

  test('streams thinking and text', async () => {
    // The text has three characters but five UTF-16 units. With three pieces, a cut by units would
    // take two at a time and split the first emoji.
    const answer = await ask(form, said('!think 考😀😀'));
    expect(answer).toMatchObject({ thinking: '考😀😀', text: 'Thought about it.' });
    expect(answer.events.at(-1)).toContain(form.lastEvent);
    expect(answer.events.join(), 'half a character in an event').not.toMatch(/\\ud[89a-f]/);
  });

  test('calls a tool and goes on with its result', async () => {
    const question = said('!tool look {"at":"it"}');
    expect(await ask(form, question)).toMatchObject({ toolInput: '{"at":"it"}', text: '' });
    // Two tool rounds follow the question, but the answer names only the result of the latest one.
    const answer = await ask(form, question, ...form.toolRound('first'), ...form.toolRound('second'));
    expect(answer).toMatchObject({ toolInput: '', text: 'The tool said: second' });
    expect(provider.requests.at(-1)).toMatchObject({ turn: { round: 2 }, state: 'done' });
  });

  test('answers at once without a stream', async () => {
    const response = await post(form, { ...body([said('!say Hello')]), stream: false });
    expect(await response.json()).toMatchObject(form.document('Hello'));
  });

  test('fails as the rule says', async () => {
    // With `times: 1` the rule answers one request only. The second request with the same text
    // therefore succeeds.
    provider.use({ when: 'busy', reply: { status: 529, headers: { 'retry-after': '1' } }, times: 1 });
    const busy = await post(form, body([said('busy')]));
    expect([busy.status, busy.headers.get('retry-after')]).toEqual([529, '1']);
    expect((await post(form, body([said('busy')]))).status, 'the rule is spent').toBe(200);
    // These headers replace the default ones, so the wrong key is the only one sent.
    expect((await post(form, body([]), { headers: { authorization: 'Bearer wrong' } })).status).toBe(401);
  });

  test('breaks off after what was already sent, with and without a stream', async () => {
    for (const stream of [true, false]) {
      const response = await post(form, { ...body([said('!cut')]), stream });
      const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
      // "!cut" allows one piece. The text has 37 characters, which makes pieces of 13, so "This
      // answer b" arrives. Without a stream, the first half of the JSON document arrives instead.
      expect((await reader?.read())?.value).toContain(stream ? 'This answer' : '{');
      // The connection closes before the body is complete, so the next read fails instead of
      // reporting a normal end.
      await expect(reader?.read()).rejects.toThrow();
      expect(provider.requests.at(-1)?.state).toBe('cut');
    }
  });

  test('notices that the client left', async () => {
    const leaving = new AbortController();
    // `post` returns as soon as the headers are there, while the answer is still being written.
    // The 23 characters go out in 12 pieces with 250 ms before each, so about three seconds remain
    // in which to leave.
    await post(form, body([said('!slow one two three four five')]), { signal: leaving.signal });
    leaving.abort();
    await provider.waitFor((request) => request.state === 'client-gone');
  });
});

test('the newest rule answers, one step for each tool round', async () => {
  provider.use({ when: 'files', reply: { text: 'older' } });
  // Both rules match "list files", so the result shows which of them goes first.
  provider.use({ when: /list (\w+)/, reply: (_, match) => [{ text: `first ${match?.[1]}` }, { text: 'last' }] });
  const question = chat.said('list files');
  // Zero, one and two tool rounds. The rule has only two steps, and the last one is repeated for
  // the third request.
  const rounds = [[], chat.toolRound('a'), [...chat.toolRound('a'), ...chat.toolRound('b')]];
  // The requests can run at the same time, because the step depends on the conversation that each
  // one contains, not on the requests before it.
  const answers = await Promise.all(rounds.map((round) => ask(chat, question, ...round)));
  expect(answers.map((answer) => answer.text)).toEqual(['first files', 'last', 'last']);
});

test('a faulty rule shows in the client, as an error that it does not try again', async () => {
  // The parser throws a SyntaxError while the rule is making its reply.
  provider.use({ when: 'x', reply: () => JSON.parse('{oops') });
  const response = await post(messages, messages.body([messages.said('x')]));
  expect(response.status).toBe(400);
  expect(await response.text()).toContain('a rule of the fake provider failed: SyntaxError');
});

test('a mistyped tool input is explained in the chat', async () => {
  // The keys and values lack quotes, so this is not JSON. The answer repeats the input to show
  // what was wrong.
  expect((await ask(chat, chat.said('!tool look {at: it}'))).text).toContain('{at: it}');
});

// The Claude runtime sends these texts in the same message as the latest tool results.
test.each([
  ['a message after an interruption', ['[Request interrupted by user for tool use]\n', '!say new'], 'new'],
  ['the instructions of a skill', ['Base directory for this skill: /x'], 'The tool said: result'],
])('%s', async (_, texts, answer) => {
  const result = { type: 'tool_result', tool_use_id: 'x', content: 'result' };
  // The result comes before the texts. After an interruption, "!say new" counts as the user's text
  // and starts over. The instructions of a skill are dropped, so "!tool look" stays the latest
  // text and its second step answers.
  const content = [result, ...texts.map((text) => ({ type: 'text', text }))];
  expect((await ask(messages, messages.said('!tool look'), { role: 'user', content })).text).toBe(answer);
});

test('the summary of a history for Codex is a single item, as Codex requires', async () => {
  // The trigger has to be the last item. `responses.body` would add a context message after it, so
  // the input is written out here.
  const history = [responses.said('!tool look'), { type: 'compaction_trigger' }];
  const response = await post(responses, { input: history, stream: false });
  expect(await response.json()).toMatchObject({ output: [{ type: 'compaction', encrypted_content: 'ok' }] });
});
