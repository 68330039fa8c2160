import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import zlib from 'node:zlib';
import { anthropicMessages } from './anthropic-messages.ts';
import { builtInRules } from './built-in-rules.ts';
import { modelList } from './model-list.ts';
import { openaiChat } from './openai-chat.ts';
import { openaiResponses } from './openai-responses.ts';
import { Disconnected, Output } from './output.ts';
import { isFields } from './request-body.ts';
import { type HttpError, type Rule, RuleBook, type Step, type Turn } from './rules.ts';

export interface FakeProviderOptions {
  /** Any free one when left out. */
  port?: number;
  rules?: Rule[];
  /** The only key that is let in; any is, when left out. */
  apiKey?: string;
  log?: (line: string) => void;
}

export interface FakeProvider {
  /** Base address without a path: ANTHROPIC_BASE_URL takes it as it is, OpenAI clients want `${url}/v1`. */
  url: string;
  requests: RecordedRequest[];
  /** Puts rules in front of the present ones. */
  use(...rules: Rule[]): void;
  /** Forgets the rules of `use` and the recorded requests. */
  reset(): void;
  /** The first recorded request that passes the test, now or within the time. */
  waitFor(test: (request: RecordedRequest) => boolean | undefined, timeoutMs?: number): Promise<RecordedRequest>;
  close(): Promise<void>;
}

export interface RecordedRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  /** The parsed JSON, or the text when it is none. */
  body: unknown;
  /** Set when the model was asked, as is `step`. */
  turn?: Turn;
  step?: Step;
  state: 'open' | 'done' | 'cut' | 'client-gone';
}

/** Starts a model provider on loopback, which answers by rule on the last thing the user said. */
export async function startFakeProvider(options: FakeProviderOptions = {}): Promise<FakeProvider> {
  const { port = 0, rules = [], apiKey, log = () => {} } = options;
  const ruleBook = new RuleBook([...rules, ...builtInRules]);
  const requests: RecordedRequest[] = [];

  const server = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      if (error instanceof Disconnected) return;
      log(`${request.url} failed: ${error}`);
      if (response.headersSent) response.destroy();
      else response.writeHead(400).end(String(error));
    });
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', url = '/', headers } = request;
    const path = url.replace(/\?.*/, '');
    const bytes = await buffer(request);
    const encoding = headers['content-encoding'] ?? 'identity';
    const text = DECODERS[encoding]?.(bytes).toString();
    const body = parse(text ?? '');
    const wire = method === 'POST' ? WIRES.find((candidate) => candidate.path.test(path)) : undefined;
    const turn = wire?.read(isFields(body) ? body : {});
    const record: RecordedRequest = { method, path, headers, body, turn, state: 'open' };
    requests.push(record);
    response.once('close', () => {
      if (record.state === 'open') record.state = response.writableFinished ? 'done' : 'client-gone';
    });

    const sendJson = (status: number, data: object, extraHeaders?: Record<string, string>) => {
      log(`${method} ${path} -> ${status}`);
      response.writeHead(status, { 'content-type': 'application/json', ...extraHeaders }).end(JSON.stringify(data));
    };
    const sendError = ({ status, message = `fake error ${status}`, headers: extraHeaders }: HttpError) => {
      sendJson(status, (wire ?? anthropicMessages).errorBody(status, message), extraHeaders);
    };

    if (text === undefined) {
      const message = `${encoding} request bodies cannot be read here; switch request compression off in the client`;
      return sendError({ status: 415, message });
    }
    const key = headers['x-api-key'] ?? headers.authorization?.replace(/^Bearer /i, '');
    if (apiKey && key !== apiKey) return sendError({ status: 401, message: 'invalid x-api-key' });
    if (!wire || !turn) return sendJson(...answerWithoutModel(method, path, text));

    const step = chooseStep(turn);
    record.step = step;
    log(`${path} "${turn.userText.slice(-60)}" round ${turn.round} -> ${JSON.stringify(step).slice(0, 120)}`);
    if ('hang' in step) return;
    if ('status' in step) return sendError(step);
    const output = new Output(response, step, () => (record.state = 'cut'));
    await wire.write(output, step, turn);
  }

  function chooseStep(turn: Turn): Step {
    try {
      return ruleBook.choose(turn);
    } catch (error) {
      // The fault must show in the client at once: after a 400 no runtime tries again.
      return { status: 400, message: `a rule of the fake provider failed: ${error}` };
    }
  }

  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('the fake provider has no port');

  return {
    url: `http://127.0.0.1:${address.port}`,
    requests,
    use: (...more) => ruleBook.add(more),
    reset() {
      ruleBook.reset();
      requests.length = 0;
    },
    async waitFor(test, timeoutMs = 90_000) {
      const end = Date.now() + timeoutMs;
      for (;;) {
        const found = requests.find(test);
        if (found) return found;
        if (Date.now() > end) {
          const seen = requests.map(({ method, path }) => `${method} ${path}`).join(', ');
          throw new Error(`no such request within ${timeoutMs} ms; seen: ${seen || 'none'}`);
        }
        await sleep(10);
      }
    },
    async close() {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}

const WIRES = [anthropicMessages, openaiResponses, openaiChat];

/** Codex signed in with ChatGPT sends zstd; Node reads that from 22.15 on. */
const { zstdDecompressSync }: typeof zlib & { zstdDecompressSync?: (bytes: Buffer) => Buffer } = zlib;

const DECODERS: Record<string, ((bytes: Buffer) => Buffer) | undefined> = {
  identity: (bytes) => bytes,
  gzip: zlib.gunzipSync,
  deflate: zlib.inflateSync,
  br: zlib.brotliDecompressSync,
  zstd: zstdDecompressSync,
};

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text; // recorded as it came
  }
}

function answerWithoutModel(method: string, path: string, text: string): [status: number, data: object] {
  if (path.endsWith('/count_tokens')) return [200, { input_tokens: Math.ceil(text.length / 4) }];
  if (path.endsWith('/models')) return [200, modelList()];
  // Codex asks for a WebSocket first; 426 sends it to plain HTTP at once, any other answer after seconds of retries.
  if (method === 'GET' && path.endsWith('/responses')) return [426, {}];
  return [path === '/' ? 200 : 404, {}];
}
