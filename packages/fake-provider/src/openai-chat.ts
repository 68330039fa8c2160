/*
 * Translates between OpenAI's Chat Completions format and the neutral form that rules work with. A
 * request is reduced to the latest user text, the tool rounds since then, the model and the names
 * of the tools. An answer leaves as one document or as a series of chunks that share an id, a time
 * and a model. The tool calls are prepared before the two ways part, so both use the same ids and
 * arguments.
 */
import { type Entry, progressOf } from './conversation.ts';
import { openaiError } from './openai-responses.ts';
import type { Output } from './output.ts';
import { type Fields, fieldsIn, isFields, stringOf, textOf } from './request-body.ts';
import type { Answer, Turn } from './rules.ts';
import { newId, toolCallsOf, usageOf, type Wire } from './wire.ts';

/** OpenAI's Chat Completions API, with the reasoning text that Copilot adds to it. */
export const openaiChat: Wire = { path: /\/chat\/completions$/, read, write, errorBody: openaiError };

function read(body: Fields): Turn {
  return {
    ...progressOf(fieldsIn(body.messages).map(entryOf)),
    model: stringOf(body.model),
    tools: fieldsIn(body.tools).map((tool) => stringOf(isFields(tool.function) ? tool.function.name : tool.type)),
    stream: body.stream === true,
  };
}

/**
 * Roles other than "user" and "tool", such as "system", count as the model, so their text is never
 * taken for a command of the user.
 */
function entryOf({ role, content }: Fields): Entry {
  return { from: role === 'user' || role === 'tool' ? role : 'model', text: textOf(content) };
}

async function write(output: Output, answer: Answer, turn: Turn): Promise<void> {
  const { text, thinking } = answer;
  const tokens = usageOf(answer);
  const usage = {
    prompt_tokens: tokens.input,
    completion_tokens: tokens.output,
    total_tokens: tokens.input + tokens.output,
    prompt_tokens_details: { cached_tokens: tokens.cached },
  };
  const common = { id: newId('chatcmpl'), created: Math.floor(Date.now() / 1000), model: turn.model };
  const tool_calls = toolCallsOf(answer).map(({ id = newId('call'), name, input = {} }) => {
    return { id, type: 'function', function: { name, arguments: JSON.stringify(input) } };
  });
  const finish_reason = tool_calls.length ? 'tool_calls' : 'stop';
  if (!turn.stream) {
    // `JSON.stringify` leaves out fields that are undefined, so `reasoning_text` and `tool_calls`
    // are missing if there are none. `content` stays, as null.
    const message = {
      role: 'assistant',
      content: text ?? null,
      reasoning_text: thinking,
      tool_calls: tool_calls.length ? tool_calls : undefined,
    };
    return output.document({
      ...common,
      object: 'chat.completion',
      choices: [{ index: 0, message, finish_reason }],
      usage,
    });
  }

  const sendChunk = (data: object) => output.event({ ...common, object: 'chat.completion.chunk', ...data });
  const send = (delta: object) => sendChunk({ choices: [{ index: 0, delta, finish_reason: null }] });
  send({ role: 'assistant', content: '' });
  if (thinking) await output.pieces(thinking, (reasoning_text) => send({ reasoning_text }));
  if (text) await output.pieces(text, (content) => send({ content }));
  for (const [index, call] of tool_calls.entries()) {
    // The first chunk of a call has its id and name, with empty arguments. The later ones have
    // only the `index` to say which call their piece belongs to.
    send({ tool_calls: [{ index, ...call, function: { name: call.function.name, arguments: '' } }] });
    await output.pieces(call.function.arguments, (piece) => {
      send({ tool_calls: [{ index, function: { arguments: piece } }] });
    });
  }
  // The finish reason has a chunk of its own, after all content. The usage follows in a chunk
  // without choices, so a client must not expect `choices[0]` in every chunk.
  sendChunk({ choices: [{ index: 0, delta: {}, finish_reason }] });
  sendChunk({ choices: [], usage });
  output.end('data: [DONE]\n\n');
}
