/*
 * Runs made-up event streams through the label stripping and compares the text that comes out with
 * the expected text. The helpers build single events, `sent` and `expected` join them into one
 * long answer, and `strip` collects both the output and the reported labels. The last test goes
 * through `stripMetadataFromResponse` instead, because the silence limit is added only there.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createSseMetadataStrippingStream, stripMetadataFromResponse } from './answer.ts';

const event = (type: string, fields: object) => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
const start = (index: number, id: string) =>
  event('content_block_start', { index, content_block: { type: 'tool_use', id, name: 'Write', input: {} } });
const input = (index: number, partial_json: string) =>
  event('content_block_delta', { index, delta: { type: 'input_json_delta', partial_json } });
const stop = (index: number) => event('content_block_stop', { index });

/**
 * None of these belongs to an open tool call, so they must pass unchanged, even the text that
 * looks like a label and the data that cannot be parsed.
 */
const others = [
  ': the provider is thinking\n\n',
  'id: 1\ndata: {"type":"ping"}\n\n',
  event('content_block_delta', { index: 0, delta: { type: 'text_delta', text: '_intent: 狐は🦊です' } }),
  'data: no JSON\n\n',
].join('');

const sent = [
  others,
  start(1, 'call-1') + input(1, ''),
  input(1, '{"_displayName":"ファイ') + input(1, 'ルを書く","_inte') + input(1, 'nt":"🦊 \\'),
  start(2, 'call-2') + input(2, '{"n": 1.0,'),
  input(1, 'u304a\\n","text":"\\"_intent\\": 🦊') + input(1, '"}'),
  stop(1) + input(2, ' "m": 2}') + stop(2),
  start(3, 'call-3') + input(3, '{"_intent":7,"_displayName":""}') + stop(3),
  start(4, 'call-4') + stop(4) + event('message_stop', {}),
].join('');

/**
 * Each input arrives as one delta right before its stop event. `1.0` survives because an input
 * without labels is not serialized again.
 */
const expected = [
  others,
  start(1, 'call-1') + start(2, 'call-2'),
  input(1, '{"text":"\\"_intent\\": 🦊"}') + stop(1),
  input(2, '{"n": 1.0, "m": 2}') + stop(2),
  start(3, 'call-3') + input(3, '{}') + stop(3),
  start(4, 'call-4') + input(4, '') + stop(4) + event('message_stop', {}),
].join('');

async function strip(pieces: Uint8Array[]) {
  const labels: unknown[] = [];
  const source = new ReadableStream<Uint8Array>({
    start(controller) {
      for (const piece of pieces) controller.enqueue(piece);
      controller.close();
    },
  });
  const stripped = source.pipeThrough(
    createSseMetadataStrippingStream(async (id, { displayName, intent }) => {
      labels.push([id, displayName, intent]);
    }),
  );
  const answer = await new Response(stripped).text();
  // Removes the keep-alive comments, because the runtime ignores them too.
  return { answer: answer.replaceAll(/^:\n\n/gm, ''), labels };
}

test.each([
  ['\\n', sent],
  ['\\r\\n', sent.replaceAll('\n', '\r\n')],
])('an answer with %s is stripped of its labels, wherever its chunks are cut', async (_, text) => {
  // The cuts also fall inside multi-byte characters and between `\r` and `\n`.
  const bytes = new TextEncoder().encode(text);
  const cuts = Array.from(bytes, (_, at) => [bytes.subarray(0, at), bytes.subarray(at)]);
  for (const pieces of [...cuts, Array.from(bytes, (byte) => Uint8Array.of(byte))]) {
    const { answer, labels } = await strip(pieces);
    // Inserted events end with `\n` even in a `\r\n` answer, so the line ends are made equal
    // first.
    expect(answer.replaceAll('\r\n', '\n')).toBe(expected);
    expect(labels).toEqual([['call-1', 'ファイルを書く', '🦊 お\n']]);
  }
});

test('an answer that breaks off keeps all of its text', async () => {
  // Call 1 never stops, so its withheld input comes out unparsed, with the label still in it.
  const whole = start(1, 'call-1') + input(1, '{"_intent":"a') + input(1, 'b');
  const { answer } = await strip([new TextEncoder().encode(`${whole}event: content_blo`)]);
  expect(answer).toBe(`${start(1, 'call-1')}${input(1, '{"_intent":"ab')}event: content_blo`);
});

test('an answer breaks off when nothing arrives for minutes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let provider: ReadableStreamDefaultController | undefined;
  const body = new ReadableStream({ start: (controller) => void (provider = controller) });
  const headers = { 'content-type': 'text/event-stream' };
  const answer = await stripMetadataFromResponse(new Response(body, { headers }), async () => {});
  const end = vi.fn();
  answer.text().catch(end);
  // Chunks arrive at minutes 0 and 4. At minute 8 the stream has outlived the five-minute limit
  // but was silent for only four, and at minute 9 the limit is reached.
  for (let minute = 0; minute < 8; minute += 4) {
    provider?.enqueue(new TextEncoder().encode(others));
    await vi.advanceTimersByTimeAsync(4 * 60_000);
  }
  expect(end).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(end).toHaveBeenCalled();
});
