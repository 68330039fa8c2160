/*
 * Translates between OpenAI's Responses format and the neutral form that rules work with. An
 * answer becomes a list of output items, and each item describes both its complete form and how it
 * is streamed. `write` can therefore handle messages, reasoning, tool calls and compactions in one
 * loop, without asking for their type. A request to compact the history takes a path of its own:
 * its conversation is read as empty, and its answer is a single item.
 */
import { type Entry, progressOf } from './conversation.ts';
import type { Output } from './output.ts';
import { type Fields, fieldsIn, stringOf, textOf } from './request-body.ts';
import type { Answer, ToolCall, Turn } from './rules.ts';
import { newId, toolCallsOf, usageOf, type Wire } from './wire.ts';

export const openaiResponses: Wire = { path: /\/responses$/, read, write, errorBody: openaiError };

function read(body: Fields): Turn {
  // A plain string is short for a single user message.
  const input = typeof body.input === 'string' ? [{ role: 'user', content: body.input }] : fieldsIn(body.input);
  // Only a trigger at the very end counts. The history is then ignored, so that an old command in
  // it, such as "!tool", does not run again.
  const isCompaction = input.at(-1)?.type === 'compaction_trigger';
  return {
    ...progressOf(isCompaction ? [] : input.map(entryOf)),
    model: stringOf(body.model),
    tools: toolNames(body.tools),
    stream: body.stream === true,
    isCompaction,
  };
}

/**
 * The ending covers the results of both kinds of calls, "function_call_output" and
 * "custom_tool_call_output".
 */
function entryOf(item: Fields): Entry {
  if (stringOf(item.type).endsWith('_call_output')) return { from: 'tool', text: textOf(item.output) };
  return { from: item.role === 'user' ? 'user' : 'model', text: textOf(item.content) };
}

/**
 * Flattens namespaces into the names that rules use: a tool "look" in the namespace "files"
 * becomes "files/look". A tool without a name is listed by its type.
 */
function toolNames(tools: unknown): string[] {
  return fieldsIn(tools).flatMap((tool) => {
    const name = stringOf(tool.name ?? tool.type);
    return tool.type === 'namespace' ? toolNames(tool.tools).map((inner) => `${name}/${inner}`) : [name];
  });
}

/**
 * An output item. `whole` is the complete item. In a stream, the item begins with the empty fields of `start`, and then
 * `text` follows in pieces.
 */
interface Item {
  whole: Fields & { id: string };
  start: object;
  /**
   * `field` is the name under which the "done" event repeats the complete text, and `event` is the
   * middle of the event names, as in "response.output_text.delta".
   */
  text?: { value: string; field: string; event: string };
  /** The part of the item that contains the text, if the item has parts. */
  part?: { value: object; index: object; event: string };
}

async function write(output: Output, answer: Answer, turn: Turn): Promise<void> {
  const items = turn.isCompaction ? [compaction(answer)] : itemsOf(answer);
  const tokens = usageOf(answer);
  const response = {
    id: newId('resp'),
    object: 'response',
    created_at: Math.floor(Date.now() / 1000),
    model: turn.model,
  };
  // The final event of a stream contains the same object that a client without a stream receives.
  const completed = {
    ...response,
    status: 'completed',
    output: items.map((item) => item.whole),
    usage: {
      input_tokens: tokens.input,
      input_tokens_details: { cached_tokens: tokens.cached },
      output_tokens: tokens.output,
      output_tokens_details: { reasoning_tokens: 0 },
      total_tokens: tokens.input + tokens.output,
    },
  };
  if (!turn.stream) return output.document(completed);

  let sequence_number = 0;
  // The numbers start at 0 and grow by one with each event of this answer.
  const send = (type: string, data: object) =>
    output.event({ type, sequence_number: sequence_number++, ...data }, type);
  send('response.created', { response: { ...response, status: 'in_progress', output: [] } });
  for (const [output_index, { whole, start, text, part }] of items.entries()) {
    // Tells the client where a piece belongs. Tool calls have no part, and spreading undefined
    // adds nothing.
    const at = { item_id: whole.id, output_index, ...part?.index };
    // `start` must come last, because its empty fields replace the full ones of `whole`. Otherwise
    // the client would get the text here and again in the pieces.
    send('response.output_item.added', { output_index, item: { ...whole, status: 'in_progress', ...start } });
    if (part) send(`response.${part.event}.added`, { ...at, part: { ...part.value, text: '' } });
    // A compaction has neither a part nor a text, so its "added" event is directly followed by
    // "done".
    if (text) {
      await output.pieces(text.value, (delta) => send(`response.${text.event}.delta`, { ...at, delta }));
      send(`response.${text.event}.done`, { ...at, [text.field]: text.value });
    }
    if (part) send(`response.${part.event}.done`, { ...at, part: part.value });
    send('response.output_item.done', { output_index, item: whole });
  }
  send('response.completed', { response: completed });
  output.end();
}

function itemsOf(answer: Answer): Item[] {
  const items = toolCallsOf(answer).map(toolItem);
  // `unshift` puts the message before the tool calls, and the next line puts the reasoning before
  // both. The two lines must stay in this order.
  if (answer.text) items.unshift(message(answer.text));
  if (answer.thinking) items.unshift(reasoning(answer.thinking));
  return items;
}

function reasoning(text: string): Item {
  // The same object is used in the complete item and in the "done" event of the part, so the two
  // cannot differ.
  const part = { type: 'summary_text', text };
  return {
    whole: { type: 'reasoning', id: newId('rs'), summary: [part], encrypted_content: null },
    start: { summary: [] },
    text: { value: text, field: 'text', event: 'reasoning_summary_text' },
    part: { value: part, index: { summary_index: 0 }, event: 'reasoning_summary_part' },
  };
}

function message(text: string): Item {
  const part = { type: 'output_text', text, annotations: [] };
  return {
    whole: { type: 'message', id: newId('msg'), role: 'assistant', status: 'completed', content: [part] },
    start: { content: [] },
    text: { value: text, field: 'text', event: 'output_text' },
    part: { value: part, index: { content_index: 0 }, event: 'content_part' },
  };
}

function toolItem({ id = newId('call'), name, namespace, input = {}, custom }: ToolCall): Item {
  // The item has an id of its own. `call_id` is the one that links the call to its result.
  const call = { id: newId('fc'), call_id: id, name, namespace, status: 'completed' };
  // Compared with undefined, because an empty text is a valid custom input too.
  if (custom !== undefined) {
    return {
      whole: { type: 'custom_tool_call', ...call, input: custom },
      start: { input: '' },
      text: { value: custom, field: 'input', event: 'custom_tool_call_input' },
    };
  }
  const json = JSON.stringify(input);
  return {
    whole: { type: 'function_call', ...call, arguments: json },
    start: { arguments: '' },
    text: { value: json, field: 'arguments', event: 'function_call_arguments' },
  };
}

/** The summary that replaces the history. The client does not read it, and only sends it back. */
function compaction({ text = '' }: Answer): Item {
  return { whole: { type: 'compaction', id: newId('cmp'), encrypted_content: text }, start: {} };
}

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  429: 'rate_limit_exceeded',
};

/**
 * Statuses outside the table, such as 500, get the type "server_error" and a null code. The Chat
 * Completions API uses this function too.
 */
export function openaiError(status: number, message: string): object {
  const type = ERROR_TYPES[status];
  return { error: { message, type: type ?? 'server_error', code: type ?? null, param: null } };
}
