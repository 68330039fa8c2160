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

interface FakeProviderOptions {
  /** By default, any free port. */
  port?: number;
  rules?: Rule[];
  /** The only accepted key. By default, every key is accepted. */
  apiKey?: string;
  log?: (line: string) => void;
}

export interface FakeProvider {
  /** The base address without a path. Use it for ANTHROPIC_BASE_URL. OpenAI clients need `${url}/v1`. */
  url: string;
  requests: RecordedRequest[];
  /** Adds rules that are tried before the existing ones. */
  use(...rules: Rule[]): void;
  /** Removes the rules that `use` has added, and the recorded requests. */
  reset(): void;
  /** Returns the first recorded request that passes the test. If there is none yet, it waits for one. */
  waitFor(test: (request: RecordedRequest) => boolean | undefined, timeoutMs?: number): Promise<RecordedRequest>;
  /** Closes the port and all connections, as if the network were gone. Returns a function that opens the port again. */
  unplug(): Promise<() => Promise<void>>;
  close(): Promise<void>;
}

export interface RecordedRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  /** The parsed JSON, or the text if it is not JSON. */
  body: unknown;
  /** `turn` and `step` are set if the request asked the model for an answer. */
  turn?: Turn;
  step?: Step;
  state: 'open' | 'done' | 'cut' | 'client-gone';
}

/** Starts a model provider on loopback. It chooses its answers by rules, which match the user's latest text. */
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
      // Answers with status 400, because the agent runtimes show such an error at once and do not send the request
      // again.
      return { status: 400, message: `a rule of the fake provider failed: ${error}` };
    }
  }

  const listen = async (at: number) => {
    server.listen(at, '127.0.0.1');
    await once(server, 'listening');
  };
  const close = async () => {
    const closed = once(server, 'close');
    server.close();
    server.closeAllConnections();
    await closed;
  };
  await listen(port);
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
    async unplug() {
      await close();
      return () => listen(address.port);
    },
    close,
  };
}

const WIRES = [anthropicMessages, openaiResponses, openaiChat];

/**
 * Codex compresses its requests with zstd if the user has signed in with ChatGPT. Node can read zstd from version
 * 22.15.
 */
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
    return text; // The body is not JSON, so its text is recorded.
  }
}

function answerWithoutModel(method: string, path: string, text: string): [status: number, data: object] {
  if (path.endsWith('/count_tokens')) return [200, { input_tokens: Math.ceil(text.length / 4) }];
  if (path.endsWith('/models')) return [200, modelList()];
  // Codex tries a WebSocket first. After status 426 it uses plain HTTP at once. After any other status it would try the
  // WebSocket again for several seconds.
  if (method === 'GET' && path.endsWith('/responses')) return [426, {}];
  return [path === '/' ? 200 : 404, {}];
}
