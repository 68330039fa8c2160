import { isRecord } from '@zorva-agent/core/utils';
import { fieldsIn, isToolUse, parseFields, type Fields } from './fields.ts';
import { takeLabels, type KeepLabels } from './labels.ts';
import { onSkillCall } from './loading-skills.ts';
import { withSkillName, type SkillNames } from './skill-names.ts';

/** Removes the labels from the tool calls in the model's answer. Everything else stays as the provider sent it. */
export async function stripMetadataFromResponse(
  response: Response,
  keep: KeepLabels,
  skillNames: SkillNames = new Map(),
): Promise<Response> {
  const type = response.headers.get('content-type') ?? '';
  if (!response.body) return response;
  if (type.includes('text/event-stream')) {
    const answer = response.body
      .pipeThrough(createSilenceLimit())
      .pipeThrough(createSseMetadataStrippingStream(keep, skillNames));
    return withBody(response, answer);
  }
  if (!type.includes('json')) return response;
  return withBody(response, await stripDocument(await response.text(), keep, skillNames));
}

/** Marks a failed response so that the runtime does not send the request again. */
export function withoutRepetition(response: Response): Response {
  const final = withBody(response, response.body ?? '');
  final.headers.set('x-should-retry', 'false');
  return final;
}

function withBody({ status, statusText, headers: oldHeaders }: Response, body: ReadableStream | string): Response {
  const headers = new Headers(oldHeaders);
  // These headers describe the original body, and not the changed one.
  headers.delete('content-length');
  headers.delete('content-encoding');
  return new Response(body, { status, statusText, headers });
}

async function stripDocument(text: string, keep: KeepLabels, skillNames: SkillNames): Promise<string> {
  const message = parseFields(text);
  if (!message) return text;
  for (const block of fieldsIn(message.content).filter(isToolUse)) {
    if (isRecord(block.input))
      block.input = toReadableInput(block, await takeLabels(block.id, block.input, keep), skillNames);
  }
  return JSON.stringify(message);
}

const LONGEST_SILENCE_MS = 5 * 60_000;

/**
 * Ends an answer with an error when nothing arrives for minutes, because the runtime waits forever with most providers.
 */
function createSilenceLimit(): TransformStream<Uint8Array, Uint8Array> {
  let timer: NodeJS.Timeout;
  const wait = (controller: TransformStreamDefaultController<Uint8Array>) => {
    clearTimeout(timer);
    timer = setTimeout(() => controller.error(new Error('Connection timed out')), LONGEST_SILENCE_MS).unref();
  };
  return new TransformStream({
    start: wait,
    transform(chunk, controller) {
      wait(controller);
      controller.enqueue(chunk);
    },
    flush: () => clearTimeout(timer),
  });
}

/**
 * A comment in the event stream. It is sent instead of the withheld input, because the runtime gives up when nothing
 * arrives for minutes.
 */
const KEEP_ALIVE = ':\n\n';

interface OpenCall {
  id: string;
  name: unknown;
  input: string;
}

/** Removes the labels from a streamed answer. Withholds the input of each tool call until it is complete. */
export function createSseMetadataStrippingStream(
  keep: KeepLabels,
  skillNames: SkillNames = new Map(),
): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const encoder = new TextEncoder();
  /** The tool calls whose input is incomplete, by the index of their content block. */
  const openCalls = new Map<unknown, OpenCall>();
  let received = '';

  async function strip(event: string): Promise<string> {
    const { type, index, content_block: block, delta } = parseFields(dataOf(event)) ?? {};
    if (type === 'content_block_start' && isToolUse(block)) {
      openCalls.set(index, { id: block.id, name: block.name, input: '' });
      return event;
    }
    const call = openCalls.get(index);
    if (!call) return event;
    if (type === 'content_block_delta' && isRecord(delta) && delta.type === 'input_json_delta') {
      if (typeof delta.partial_json === 'string') call.input += delta.partial_json;
      return KEEP_ALIVE;
    }
    if (type !== 'content_block_stop') return event;
    openCalls.delete(index);
    return inputEvent(index, await stripInput(call, keep, skillNames)) + event;
  }

  return new TransformStream({
    async transform(chunk, controller) {
      received += decoder.decode(chunk, { stream: true });
      for (const [event] of received.matchAll(/[^]*?\n\r?\n/gy)) {
        received = received.slice(event.length);
        controller.enqueue(encoder.encode(await strip(event)));
      }
    },
    /** Sends the withheld input when the answer breaks off. */
    flush(controller) {
      for (const [index, { input }] of openCalls) controller.enqueue(encoder.encode(inputEvent(index, input)));
      controller.enqueue(encoder.encode(received + decoder.decode()));
    },
  });
}

async function stripInput(call: OpenCall, keep: KeepLabels, skillNames: SkillNames): Promise<string> {
  const { id, input } = call;
  const fields = parseFields(input);
  const ownFields = fields && toReadableInput(call, await takeLabels(id, fields, keep), skillNames);
  return ownFields === fields ? input : JSON.stringify(ownFields);
}

function toReadableInput({ id, name }: { id: string; name?: unknown }, input: Fields, skillNames: SkillNames): Fields {
  if (name === 'Skill') {
    onSkillCall(id);
    return withSkillName(input, skillNames);
  }
  return name === 'Read' || name === 'Edit' || name === 'Write' ? withSoundPath(input) : input;
}

/**
 * Removes a path that is not a string. The runtime refuses a call with such a path but stores it, and can then never
 * read the conversation again. A call without a path is refused too, but does no harm.
 */
function withSoundPath(input: Fields): Fields {
  const { file_path: path = '', ...others } = input;
  return typeof path === 'string' ? input : others;
}

function inputEvent(index: unknown, partial_json: string): string {
  const data = { type: 'content_block_delta', index, delta: { type: 'input_json_delta', partial_json } };
  return `event: ${data.type}\ndata: ${JSON.stringify(data)}\n\n`;
}

function dataOf(event: string): string {
  const lines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'));
  return lines.map((line) => line.slice('data:'.length)).join('\n');
}
