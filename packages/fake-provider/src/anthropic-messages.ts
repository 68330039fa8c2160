/*
 * Translates between Anthropic's Messages format and the neutral form that rules work with. On the
 * way in, each message becomes entries, from which `progressOf` finds the latest user text and the
 * tool rounds since then. On the way out, the answer first becomes a list of blocks. A plain
 * document takes the complete blocks, and a stream sends the same blocks bit by bit, so both carry
 * the same content.
 */
import { type Entry, progressOf, withoutReminders } from './conversation.ts';
import type { Output } from './output.ts';
import { type Fields, fieldsIn, stringOf, textOf } from './request-body.ts';
import type { Answer, Turn } from './rules.ts';
import { newId, toolCallsOf, usageOf, type Wire } from './wire.ts';

export const anthropicMessages: Wire = { path: /\/messages$/, read, write, errorBody };

function read(body: Fields): Turn {
  return {
    ...progressOf(fieldsIn(body.messages).flatMap(entriesOf)),
    model: stringOf(body.model),
    tools: fieldsIn(body.tools).map((tool) => stringOf(tool.name)),
    stream: body.stream === true,
  };
}

function entriesOf({ role, content }: Fields): Entry[] {
  // The text of the model is not needed, but its entry is. It separates two groups of tool
  // results, which `progressOf` would otherwise count as one round.
  if (role !== 'user') return [{ from: 'model', text: '' }];
  if (typeof content === 'string') return [{ from: 'user', text: content }];
  const blocks = fieldsIn(content);
  // In a message with tool results, the other texts come from the agent runtime, for example the instructions of a
  // skill. Only texts after an interruption come from the user.
  let isUserSpeaking = !blocks.some((block) => block.type === 'tool_result');
  // The blocks must be visited in order, because an interruption changes how the texts after it
  // are read. For example, a tool result, an interruption and "!say new" give one tool entry and
  // one user entry, "!say new".
  return blocks.flatMap((block): Entry[] => {
    if (block.type === 'tool_result') return [{ from: 'tool', text: withoutReminders(textOf(block.content)) }];
    const text = stringOf(block.text);
    const isInterruption = text.startsWith('[Request interrupted by user');
    if (isInterruption) isUserSpeaking = true;
    return isUserSpeaking && !isInterruption ? [{ from: 'user', text }] : [];
  });
}

/**
 * A content block. `whole` is the complete block. In a stream, the block begins as `start`, and then `delta` is called
 * for each piece of `text`.
 */
interface Block {
  whole: object;
  start: object;
  text: string;
  delta: (piece: string) => object;
  lastDelta?: object;
}

async function write(output: Output, answer: Answer, turn: Turn): Promise<void> {
  const blocks = blocksOf(answer);
  const tokens = usageOf(answer);
  const usage = {
    input_tokens: tokens.input,
    output_tokens: tokens.output,
    cache_read_input_tokens: tokens.cached,
    cache_creation_input_tokens: 0,
  };
  const message = { id: newId('msg'), type: 'message', role: 'assistant', model: turn.model, stop_sequence: null };
  const stop_reason = toolCallsOf(answer).length ? 'tool_use' : 'end_turn';
  if (!turn.stream) {
    return output.document({ ...message, content: blocks.map((block) => block.whole), stop_reason, usage });
  }

  // The type is sent twice, as the name of the event and inside its data.
  const send = (type: string, data: object = {}) => output.event({ type, ...data }, type);
  send('message_start', {
    message: { ...message, content: [], stop_reason: null, usage: { ...usage, output_tokens: 1 } },
  });
  for (const [index, { start, text, delta, lastDelta }] of blocks.entries()) {
    send('content_block_start', { index, content_block: start });
    // `pieces` throws if the answer is cut or the client has left. The closing events below are
    // then not sent.
    await output.pieces(text, (piece) => send('content_block_delta', { index, delta: delta(piece) }));
    // The signature of a thinking block must come after its text and before the block is closed.
    if (lastDelta) send('content_block_delta', { index, delta: lastDelta });
    send('content_block_stop', { index });
  }
  // The stop reason and the final number of output tokens come only now. `message_start` had null
  // and 1 in their place.
  send('message_delta', { delta: { stop_reason, stop_sequence: null }, usage: { output_tokens: tokens.output } });
  send('message_stop');
  output.end();
}

/**
 * The order is thinking, text, tool calls, and the position in this list becomes the `index` of a
 * block in the stream. An empty thinking or text gives no block.
 */
function blocksOf(answer: Answer): Block[] {
  const blocks: Block[] = [];
  const { thinking, text } = answer;
  if (thinking) {
    blocks.push({
      whole: { type: 'thinking', thinking, signature: 'fake' },
      start: { type: 'thinking', thinking: '', signature: '' },
      text: thinking,
      delta: (piece) => ({ type: 'thinking_delta', thinking: piece }),
      lastDelta: { type: 'signature_delta', signature: 'fake' },
    });
  }
  if (text) {
    blocks.push({
      whole: { type: 'text', text },
      start: { type: 'text', text: '' },
      text,
      delta: (piece) => ({ type: 'text_delta', text: piece }),
    });
  }
  // A missing id is created once for each call, so that `whole` and `start` have the same one.
  for (const { id = newId('toolu'), name, input = {} } of toolCallsOf(answer)) {
    blocks.push({
      whole: { type: 'tool_use', id, name, input },
      start: { type: 'tool_use', id, name, input: {} },
      text: JSON.stringify(input),
      delta: (piece) => ({ type: 'input_json_delta', partial_json: piece }),
    });
  }
  return blocks;
}

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

/**
 * A status that is not in the table, such as 500, gets the type "api_error".
 */
function errorBody(status: number, message: string): object {
  return { type: 'error', error: { type: ERROR_TYPES[status] ?? 'api_error', message }, request_id: newId('req') };
}
