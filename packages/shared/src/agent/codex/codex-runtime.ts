import { setTimeout as sleep } from 'node:timers/promises';
import type { McpServerConfig } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { getToolProgram, validateMcpConnection } from '../../mcp/index.ts';
import { SERVER_START_LIMIT_MS } from '../../source-servers/index.ts';
import type { ToolHints } from '../gate/tool-call.ts';
import { connectionLost } from '../kept-runtime/failure.ts';
import { makePrivateFolder, removePrivate } from '../kept-runtime/private-folders.ts';
import { mapServers } from '../kept-runtime/tool-servers.ts';
import type {
  Conversation,
  ListedModel,
  Runtime,
  RuntimeMessage,
  RuntimePlace,
  Tell,
  Verdict,
} from '../kept-runtime/types.ts';
import { deferred, type Deferred } from '../kept-runtime/waiting.ts';
import { findChatGptLogin, type CodexAccess } from './access.ts';
import { AppServerClient } from './app-server-client.ts';
import { CodexEventAdapter } from './codex-event-adapter.ts';
import { CodexGate } from './codex-gate.ts';
import { statusOf, toFailure } from './errors.ts';
import { toHookOutput, trustHook, writeConfig, writeHook } from './home.ts';
import { modelPageSchema, readNotice, threadSchema, type Notice } from './protocol.ts';
import { UnreportedCalls } from './unreported-calls.ts';

type ErrorNotice = Extract<Notice, { method: 'error' }>;

interface CodexTurn {
  adapter: CodexEventAdapter;
  tell: Tell;
  id: Deferred<string>;
  end: Deferred;
  /** Called when Codex has added the message to the conversation. It accepts a message earlier, and may still lose it. */
  onDelivered?: () => void;
  /**
   * Resolves when the latest tool result is stored in the conversation. Codex reports a result before it stores it. The
   * next report of the token count shows that the result is stored.
   */
  resultStored?: Deferred;
  /**
   * Set when the provider has refused the credentials, or when Codex could not get a new token. It explains the failure
   * better than the error with which the turn then ends.
   */
  signInFailure?: unknown;
}

/**
 * Makes Codex ask before it runs a call. This is also sent when a conversation is resumed, because Codex would
 * otherwise use a policy that does not ask.
 */
const POLICY = { approvalPolicy: 'untrusted', approvalsReviewer: 'user', sandbox: 'danger-full-access' };

/**
 * How long an interrupt waits for `resultStored`. Without a limit, another tool call that takes long would delay the
 * interrupt.
 */
const STORING_LIMIT_MS = 1000;

export class CodexRuntime implements Runtime {
  readonly unreachedServers = new Set<string>();
  readonly #access: CodexAccess;
  readonly #place: RuntimePlace;
  #client: AppServerClient | undefined;
  #conversation: Conversation | undefined;
  #gate: CodexGate | undefined;
  /**
   * The folder for Codex's databases. It is deleted at the end, because one of them contains keys and tokens. Codex can
   * resume a conversation without them.
   */
  #privateFolder: string | undefined;
  #accessToken: string | undefined;
  #threadId = '';
  #unreportedCalls: UnreportedCalls | undefined;
  #countedTokens = 0;
  /**
   * The tools of each server. The application reads them itself at the first call of a server, because Codex would have
   * to start all servers again to list them.
   */
  readonly #tools = new Map<string, { name: string; annotations?: ToolHints }[]>();
  #turn: CodexTurn | undefined;
  #isKilled = false;

  constructor(access: CodexAccess, place: RuntimePlace) {
    this.#access = access;
    this.#place = place;
    if (access.login?.type === 'chatgptAuthTokens') this.#accessToken = access.login.accessToken;
  }

  async start(conversation?: Conversation): Promise<void> {
    const { home, cwd, env } = this.#place;
    const { program, login } = this.#access;
    await writeConfig(this.#place, this.#access);
    if (this.#isKilled) throw connectionLost('Codex');
    this.#conversation = conversation;
    const hookEnv = conversation && this.#installGate(conversation);
    const privateFolder = (this.#privateFolder = makePrivateFolder());
    const client = new AppServerClient({
      program,
      cwd,
      env: { ...env, ...hookEnv, CODEX_HOME: home, CODEX_SQLITE_HOME: privateFolder },
      onNotification: (method, params) => this.#hear(readNotice(method, params)),
      onRequest: (method, params) => this.#answerRequest(method, params),
    });
    this.#client = client;
    void client.ended.then((reason) => {
      removePrivate(privateFolder);
      this.#turn?.end.reject(reason);
    });
    await client.initialize();
    if (login) await client.request('account/login/start', login);
    if (conversation) await trustHook(client, home);
  }

  async isAlive(): Promise<boolean> {
    return this.#client?.isConnected === true;
  }

  async open(threadId: string | null): Promise<string> {
    if (!this.#conversation) throw new Error('Codex was started without a conversation');
    const { model, systemPrompt: baseInstructions, servers } = this.#conversation;
    const config = { mcp_servers: mapServers(servers, spellServer) };
    const thread = { ...POLICY, cwd: this.#place.cwd, model, baseInstructions, config };
    if (!threadId) return this.#openThread('thread/start', thread);
    return this.#openThread('thread/resume', { ...thread, threadId, excludeTurns: true });
  }

  send({ toText, imagePaths, effort }: RuntimeMessage, tell: Tell, onDelivered: () => void): Promise<void> {
    const images = imagePaths.map((path) => ({ type: 'localImage', path }));
    const input = [textInput(toText({ withImages: false })), ...images];
    return this.#runTurn('turn/start', { input, effort }, tell, onDelivered);
  }

  resume(tell: Tell): Promise<void> {
    return this.#runTurn('turn/start', { input: [] }, tell);
  }

  compact(tell: Tell): Promise<void> {
    return this.#runTurn('thread/compact/start', {}, tell);
  }

  async interrupt(): Promise<void> {
    const turn = this.#turn;
    const turnId = turn && (await Promise.race([turn.id.promise, turn.end.promise]));
    if (!turnId) return;
    // Waits until Codex has stored the latest tool result. Without that result, the model would later believe, for
    // example, that it never submitted its plan.
    await Promise.race([turn.resultStored?.promise, sleep(STORING_LIMIT_MS)]);
    turn.adapter.isInterrupted = true;
    await this.#request('turn/interrupt', { threadId: this.#threadId, turnId });
    await turn.end.promise;
  }

  async answer({ prompt, model, systemPrompt }: Parameters<Runtime['answer']>[0]): Promise<string> {
    // Without an environment, the model has no tools that run commands or read files.
    const withoutTools = { environments: [], config: { web_search: 'disabled', features: { multi_agent: false } } };
    const thread = { ...POLICY, ...withoutTools, model, baseInstructions: systemPrompt, ephemeral: true };
    await this.#openThread('thread/start', thread);
    let answer = '';
    await this.#runTurn('turn/start', { input: [textInput(prompt)] }, (event) => {
      if (event.type === 'text_complete' && !event.isIntermediate) answer = event.text;
    });
    return answer;
  }

  async readToolHints(server: string, tool: string): Promise<ToolHints> {
    return this.#tools.get(server)?.find(({ name }) => name === tool)?.annotations ?? {};
  }

  async listModels(cursor: string | null = null): Promise<ListedModel[]> {
    const { data, nextCursor } = modelPageSchema.parse(await this.#request('model/list', { cursor, limit: null }));
    const models = data.map(
      ({ model, displayName, description, supportedReasoningEfforts, isDefault }): ListedModel => ({
        id: model,
        name: displayName,
        shortName: displayName.replace(/^GPT-[\d.]+ /, ''),
        description,
        provider: 'openai',
        contextWindow: 128_000, // an assumed size, because Codex's list does not contain the real one
        supportsThinking: supportedReasoningEfforts.length > 0,
        isDefault,
      }),
    );
    return nextCursor ? [...models, ...(await this.listModels(nextCursor))] : models;
  }

  async kill(): Promise<void> {
    this.#isKilled = true;
    this.#client?.kill();
    // The private folder is deleted here too, because the application may exit before it notices the end of the
    // process.
    if (this.#privateFolder) removePrivate(this.#privateFolder);
    await this.#client?.ended;
  }

  async #request(method: string, params: object, limitMs?: number): Promise<unknown> {
    if (!this.#client) throw new Error('Not connected');
    return this.#client.request(method, params, limitMs);
  }

  #installGate({ judge, serve, servers }: Conversation): Record<string, string> {
    const gate = new CodexGate({
      cwd: this.#place.cwd,
      judge,
      listMcpTools: async (isCalled) => {
        const called = Object.entries(servers).filter(([name]) => isCalled(name));
        for (const [name, server] of called) {
          const result = await validateMcpConnection(server, { timeout: SERVER_START_LIMIT_MS });
          if ('tools' in result) this.#tools.set(name, result.tools);
        }
        return [...this.#tools].flatMap(([server, tools]) => tools.map(({ name }) => `mcp__${server}__${name}`));
      },
      onCall: (threadId) => {
        if (threadId === this.#threadId) this.#turn?.adapter.expectCall().forEach(this.#turn.tell);
      },
      onRefusal: ({ threadId, id, reason, call }) => {
        const turn = this.#turn;
        if (!turn || threadId !== this.#threadId) return;
        if (call) turn.adapter.showRefused(id, call, reason).forEach(turn.tell);
        else turn.adapter.setBlockReason(id, reason);
      },
    });
    this.#gate = gate;
    const address = serve('/judge', async (body) => {
      const verdict = await gate
        .answerHook(body)
        .catch((error: unknown): Verdict => ({ kind: 'refuse', reason: reasonOf(error) }));
      return toHookOutput(verdict);
    });
    return writeHook(this.#place.home, address);
  }

  async #openThread(method: string, params: object): Promise<string> {
    const { id, path } = threadSchema.parse(await this.#request(method, params)).thread;
    this.#threadId = id;
    this.#unreportedCalls = path ? new UnreportedCalls(path) : undefined;
    return id;
  }

  async #runTurn(method: string, params: object, tell: Tell, onDelivered?: () => void): Promise<void> {
    const threadId = this.#threadId;
    const adapter = new CodexEventAdapter((id) => this.#gate?.findCall(threadId, id));
    const turn: CodexTurn = { adapter, tell, id: deferred(), end: deferred(), onDelivered };
    this.#turn = turn;
    try {
      await this.#request(method, { threadId, ...params });
      await turn.end.promise;
    } finally {
      this.#turn = undefined;
    }
  }

  #hear(notice: Notice | undefined): void {
    if (!notice) return;
    this.#gate?.hear(notice);
    if (notice.method === 'mcpServer/startupStatus/updated' && notice.error) {
      if (/timed out/.test(notice.error)) this.#conversation?.onSilentServer(notice.name);
      else this.unreachedServers.add(notice.name);
    }
    const turn = this.#turn;
    // Ignores notifications from the threads of sub-agents, because their end is not the end of the turn.
    if (notice.threadId && notice.threadId !== this.#threadId) return;
    const isRepeated = this.#isRepeatedCount(notice);
    if (!turn) return;
    if (notice.method === 'item/completed' && notice.item.type === 'userMessage') turn.onDelivered?.();
    if (notice.method === 'item/completed' && notice.item.type === 'mcpToolCall') turn.resultStored = deferred();
    if (notice.method === 'thread/tokenUsage/updated') {
      turn.resultStored?.resolve();
      for (const { id, call, reason } of this.#unreportedCalls?.findNew() ?? []) {
        turn.adapter.showRefused(id, this.#gate?.findCall(this.#threadId, id) ?? call, reason).forEach(turn.tell);
      }
    }
    if (isRepeated) return;
    if (notice.method === 'error' && isRefusal(notice)) return this.#giveUp(turn, notice);
    turn.adapter.adapt(notice).forEach(turn.tell);
    if (notice.method === 'turn/started') turn.id.resolve(notice.turn.id);
    if (notice.method !== 'turn/completed') return;
    // Codex reports every error, even one from which it then recovers. Only the error of a completed turn is final.
    const { status, error } = notice.turn;
    if (status !== 'failed' && !turn.signInFailure) return turn.end.resolve();
    turn.end.reject(turn.signInFailure ?? toFailure(error ?? { message: 'An error occurred' }));
  }

  /** Ends a turn whose credentials were refused, because Codex would repeat the request for many seconds. */
  #giveUp(turn: CodexTurn, { turnId, error }: ErrorNotice): void {
    turn.signInFailure ??= toFailure({ ...error, message: error.additionalDetails ?? error.message });
    this.#request('turn/interrupt', { threadId: this.#threadId, turnId }).catch(() => {}); // the turn may have ended
  }

  /**
   * Checks for a token count that was already reported. Codex repeats the latest count when it resumes a thread and
   * when the account's limits have changed.
   */
  #isRepeatedCount(notice: Notice): boolean {
    if (notice.method !== 'thread/tokenUsage/updated') return false;
    const { totalTokens } = notice.tokenUsage.total;
    const isRepeated = totalTokens === this.#countedTokens;
    this.#countedTokens = totalTokens;
    return isRepeated;
  }

  async #answerRequest(method: string, params: unknown): Promise<object | undefined> {
    if (method !== 'account/chatgptAuthTokens/refresh') return this.#gate?.answerRequest(method, params);
    try {
      const login = await findChatGptLogin(this.#access.connectionSlug, this.#accessToken);
      this.#accessToken = login.accessToken;
      return login;
    } catch (error) {
      if (this.#turn) this.#turn.signInFailure = error;
      throw error;
    }
  }
}

function isRefusal({ willRetry, error }: ErrorNotice): boolean {
  const status = statusOf(error);
  return willRetry && (status === 401 || status === 403);
}

function textInput(text: string) {
  return { type: 'text', text, text_elements: [] };
}

function spellServer(server: McpServerConfig): object {
  const common = {
    default_tools_approval_mode: 'prompt',
    startup_timeout_sec: SERVER_START_LIMIT_MS / 1000,
    tool_timeout_sec: 180,
  };
  if (server.type === 'stdio') {
    return { ...common, command: server.command, args: server.args, env: server.env, cwd: server.cwd };
  }
  const { type, url, headers } = server;
  if (type === 'http') return { ...common, url, http_headers: headers };
  return { ...common, ...getToolProgram('sse-relay'), env: { ZORVA_SSE_SERVER: JSON.stringify({ url, headers }) } };
}
