import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { CopilotClient, CopilotSession, SessionConfig, SessionEvent } from '@github/copilot-sdk';
import type { AgentEvent } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { SERVER_START_LIMIT_MS } from '../../source-servers/index.ts';
import { createLogger, endProcessesWith } from '../../utils/index.ts';
import { toolHintsSchema, type ToolHints } from '../gate/tool-call.ts';
import { connectionLost, ExplainedError } from '../kept-runtime/failure.ts';
import { mapServers } from '../kept-runtime/tool-servers.ts';
import type { Conversation, ListedModel, Runtime, RuntimeMessage, RuntimePlace, Tell } from '../kept-runtime/types.ts';
import { deferred } from '../kept-runtime/waiting.ts';
import { CopilotEventAdapter, tellCompaction, type TodoRow } from './copilot-event-adapter.ts';
import { createGate, LOCKED, type CopilotGate } from './copilot-gate.ts';
import { NOT_FOUND, mapSessionError, toListingFailure } from './errors.ts';
import { whileAlive } from './while-alive.ts';

const log = createLogger('copilot');

/** This schema also reads the tools' hints, which are missing in the SDK's types. */
const toolListSchema = z.object({ tools: z.array(z.object({ name: z.string(), annotations: toolHintsSchema })) });

const LAST_CHANCE_MS = 1000;

/**
 * The runtime writes longer tool results to a file before our hook can summarize them. They would be too long for a
 * summary anyway.
 */
const MAX_RESULT_BYTES = 400_000;

export class CopilotRuntime implements Runtime {
  unreachedServers: ReadonlySet<string> = new Set();
  readonly #id = randomUUID();
  readonly #token: string;
  readonly #place: RuntimePlace;
  /** Rejects when the process has ended. */
  readonly #life = deferred<never>();
  #client: CopilotClient | undefined;
  #conversation: Conversation | undefined;
  #session: CopilotSession | undefined;
  #gate: CopilotGate | undefined;
  #takesEffort = Promise.resolve(false);
  #effort: RuntimeMessage['effort'] | undefined;
  /** Resolves when the runtime has accepted the latest turn's message. */
  #sent: Promise<unknown> = Promise.resolve();
  /**
   * Resolves when the runtime has handled the latest interrupt. The next message waits for this, because the interrupt
   * could otherwise stop its answer.
   */
  #modelStopped: Promise<unknown> = Promise.resolve();
  #allTold = Promise.resolve();
  #isListening = false;
  #isKilled = false;

  constructor(token: string, place: RuntimePlace) {
    this.#token = token;
    this.#place = place;
  }

  async start(conversation?: Conversation): Promise<void> {
    const { home, cwd, env } = this.#place;
    this.#conversation = conversation;
    const { CopilotClient } = await import('@github/copilot-sdk');
    if (this.#isKilled) throw connectionLost('Copilot');
    const client = new CopilotClient({
      workingDirectory: cwd,
      baseDirectory: home,
      logLevel: 'error',
      // The token is passed in this variable, because commands do not inherit the variable. They would inherit a token
      // in the option `gitHubToken`.
      env: { ...env, COPILOT_GITHUB_TOKEN: this.#token },
    });
    this.#client = client;
    const started = client.start().catch((error: unknown) => {
      throw new ExplainedError(NOT_FOUND, reasonOf(error));
    });
    // The SDK starts the process after a delay, so `kill` may have found no process. In this case, the process is ended
    // here.
    void started.then(() => (this.#isKilled ? client.forceStop() : undefined)).catch(() => {});
    await Promise.race([started, this.#life.promise]);
    if (conversation) this.#takesEffort = this.#findWhetherThinks(conversation.model);
  }

  async isAlive(): Promise<boolean> {
    try {
      return Boolean(await this.#whileAlive((client) => client.ping()));
    } catch {
      return false;
    }
  }

  async open(id: string | null): Promise<string> {
    const conversation = this.#conversation;
    if (!conversation) throw new Error('Copilot was started without a conversation');
    const { model, systemPrompt, servers } = conversation;
    const gate = createGate(conversation, () => this.#session);
    this.#gate = gate;
    const config: SessionConfig = {
      ...LOCKED,
      ...gate.config,
      model,
      workingDirectory: this.#place.cwd,
      streaming: true,
      systemMessage: { mode: 'append', content: systemPrompt.toWellFormed() },
      mcpServers: mapServers(servers, (server, name) => ({
        ...server,
        ...(server.type === 'stdio' && {
          workingDirectory: server.cwd,
          env: { ...server.env, ZORVA_SERVER_ID: this.#serverIdOf(name) },
        }),
        tools: ['*'],
      })),
      // A source can have the same name as a built-in server. The source's server then replaces the built-in one, so
      // this name must not be disabled.
      disabledMcpServers: LOCKED.disabledMcpServers.filter((name) => !(name in servers)),
      largeOutput: { maxSizeBytes: MAX_RESULT_BYTES, outputDirectory: this.#place.home },
    };
    this.#session = await this.#whileAlive((client) =>
      id ? client.resumeSession(id, config) : client.createSession(config),
    );
    this.#session.on('session.mcp_servers_loaded', ({ data }) => {
      const unreached = data.servers.filter(({ status }) => status !== 'connected');
      this.unreachedServers = new Set(unreached.map(({ name }) => name));
    });
    this.#stopBetweenTurns(this.#session);
    warmUp(this.#session, model).catch(() => {}); // the first message does the same work if it is not done
    return this.#session.sessionId;
  }

  send({ toText, effort }: RuntimeMessage, tell: Tell, onDelivered: () => void): Promise<void> {
    const send = async (session: CopilotSession) => {
      if (this.#conversation && effort !== this.#effort && (await this.#takesEffort)) {
        await session.setModel(this.#conversation.model, { reasoningEffort: effort });
        this.#effort = effort;
      }
      await session.send({ prompt: toText({ withImages: true }).toWellFormed() });
    };
    return this.#runTurn(tell, send, onDelivered);
  }

  resume(tell: Tell): Promise<void> {
    return this.#runTurn(tell, (session) => session.rpc.sendMessages({ messages: [] }));
  }

  async compact(tell: Tell): Promise<void> {
    let isTold = false;
    const unsubscribe = this.#listen(tell, ({ type }) => (isTold ||= type === 'session.compaction_complete'));
    try {
      const { success } = await this.#whileAlive(() => this.#requireSession().rpc.history.compact());
      if (!isTold && !success) throw new Error('Context compaction failed: unknown error');
      if (!isTold) tell(tellCompaction({ success }));
    } catch (error) {
      if (!isTold) throw error;
    } finally {
      unsubscribe();
    }
  }

  async readToolHints(serverName: string, tool: string): Promise<ToolHints> {
    const list = await this.#whileAlive(() => this.#requireSession().rpc.mcp.listTools({ serverName }));
    return toolListSchema.parse(list).tools.find(({ name }) => name === tool)?.annotations ?? {};
  }

  async interrupt(): Promise<void> {
    const session = this.#requireSession();
    await this.#whileAlive(async () => {
      await this.#sent;
      await session.abort();
      await session.disconnect();
    });
  }

  async answer({ prompt, model, systemPrompt }: Parameters<Runtime['answer']>[0]): Promise<string> {
    const systemMessage = { mode: 'replace', content: systemPrompt.toWellFormed() } as const;
    const config = { ...LOCKED, model, systemMessage, availableTools: [] };
    this.#session = await this.#whileAlive((client) => client.createSession(config));
    let answer = '';
    const tell: Tell = (event) => {
      if (event.type === 'text_complete' && !event.isIntermediate) answer = event.text;
    };
    await this.#runTurn(tell, (session) => session.send({ prompt: prompt.toWellFormed() }));
    return answer;
  }

  async listModels(): Promise<ListedModel[]> {
    const models = await this.#whileAlive((client) => client.listModels()).catch((error: unknown) => {
      throw toListingFailure(error);
    });
    return models.map(({ id, name, supportedReasoningEfforts }) => ({
      id,
      name,
      shortName: name,
      description: '',
      provider: 'copilot',
      contextWindow: 200_000,
      supportsThinking: Boolean(supportedReasoningEfforts?.length),
    }));
  }

  async kill(): Promise<void> {
    this.#isKilled = true;
    this.#life.reject(connectionLost('Copilot'));
    await this.#client?.forceStop();
  }

  #serverIdOf(name: string): string {
    return `${this.#id}/${name}/`;
  }

  /**
   * Ends the tool servers that do not respond, so that the turn can start without them. The runtime would otherwise
   * wait a minute for them, and the model would have no tools until then. The servers are ended repeatedly, because the
   * runtime restarts each of them once. If they cannot be ended, the model has no tools in this turn.
   */
  async #leaveSilentServers(isWaiting: () => boolean): Promise<void> {
    const { mcp } = this.#requireSession().rpc;
    const names = Object.keys(this.#conversation?.servers ?? {});
    const states = await Promise.all(names.map((serverName) => mcp.isServerRunning({ serverName })));
    const silent = names.filter((_, index) => !states[index]?.running);
    for (const name of silent) this.#conversation?.onSilentServer(name);
    for (let waited = 0; isWaiting() && waited < LAST_CHANCE_MS; waited += 100) {
      for (const name of silent) endProcessesWith(`ZORVA_SERVER_ID=${this.#serverIdOf(name)}`);
      await sleep(100);
    }
    if (isWaiting()) await mcp.moveLoadingToBackground();
  }

  #requireSession(): CopilotSession {
    if (!this.#session) throw new Error('Copilot has no session');
    return this.#session;
  }

  /** Checks whether the model supports a reasoning effort, because other models refuse the setting. */
  async #findWhetherThinks(model: string): Promise<boolean> {
    try {
      return (await this.listModels()).some(({ id, supportsThinking }) => id === model && supportsThinking);
    } catch (error) {
      log.debug(`Failed to fetch model capabilities, reasoning effort will be omitted: ${reasonOf(error)}`);
      return false;
    }
  }

  #listen(tell: Tell, hear: (event: SessionEvent, adapter: CopilotEventAdapter) => void): () => void {
    const adapter = new CopilotEventAdapter(this.#place.cwd);
    this.#isListening = true;
    const unsubscribe = this.#requireSession().on((event) => {
      this.#gate?.hear(event);
      const events = adapter.adapt(event);
      const haveTodosChanged = adapter.takeTodoChange(event);
      // Reports the events in order. The output of a background command must not arrive before the event that moves the
      // command to the background.
      this.#allTold = this.#allTold.then(async () => {
        const todoList = haveTodosChanged ? adapter.showTodos(await this.#readTodos()) : [];
        todoList.forEach(tell);
        // A query that has changed the task list is shown only as the list, unless a part of it has failed.
        if (todoList.length > 0 && !events.some((told) => told.type === 'tool_result' && told.isError)) return;
        for (const told of events) tell(told.type === 'shell_backgrounded' ? await this.#describeShell(told) : told);
      });
      if (!event.agentId) hear(event, adapter);
    });
    return () => {
      this.#isListening = false;
      unsubscribe();
    };
  }

  /**
   * Stops the model between two turns. The runtime lets it continue when a background command ends, but no window would
   * show its work.
   */
  #stopBetweenTurns(session: CopilotSession): void {
    session.on('system.notification', () => {
      if (this.#isListening) return;
      // Without `flushQueued`, the runtime would also delete the message that the user sends at this moment.
      this.#modelStopped = session.rpc.interruptMainTurn({ flushQueued: true }).catch(() => {});
    });
  }

  /**
   * Adds the path of the file that contains a detached command's output. Replaces the shell's number with the id of the
   * call, because every session counts its shells from 0 and the numbers would repeat.
   */
  async #describeShell(event: Extract<AgentEvent, { type: 'shell_backgrounded' }>): Promise<AgentEvent> {
    const list = await this.#session?.rpc.tasks.list().catch(() => undefined);
    const shell = list?.tasks.find(({ id }) => id === event.shellId);
    return { ...event, shellId: event.toolUseId, outputFile: shell?.type === 'shell' ? shell.logPath : undefined };
  }

  async #readTodos(): Promise<TodoRow[]> {
    try {
      return (await this.#requireSession().rpc.plan.readSqlTodos()).rows;
    } catch (error) {
      log.debug(`Cannot read the task list: ${reasonOf(error)}`);
      return [];
    }
  }

  async #runTurn(
    tell: Tell,
    send: (session: CopilotSession) => Promise<unknown>,
    onDelivered?: () => void,
  ): Promise<void> {
    const end = deferred();
    let failure: Error | undefined;
    // The runtime accepts the message only after the tool servers have started.
    let isWaiting = true;
    const impatience = setTimeout(() => {
      this.#leaveSilentServers(() => isWaiting).catch((error: unknown) =>
        log.debug(`Still waits for its tool servers: ${reasonOf(error)}`),
      );
    }, SERVER_START_LIMIT_MS - LAST_CHANCE_MS);
    const stopWaiting = () => {
      isWaiting = false;
      clearTimeout(impatience);
    };
    const unsubscribe = this.#listen(tell, (event, adapter) => {
      // Messages that the runtime writes itself have a source.
      const isDelivery = event.type === 'user.message' && !event.data.source;
      if (isDelivery) onDelivered?.();
      // The start of a turn does not show that a message is being answered. Before the delivery, the runtime can begin a
      // turn of its own about a background command, which `#stopBetweenTurns` ends.
      if (onDelivered ? isDelivery : event.type === 'assistant.turn_start') stopWaiting();
      if (event.type === 'session.error') failure = mapSessionError(event.data);
      // Before the message is accepted, an idle event belongs to the previous turn.
      if (isWaiting && !failure) return;
      // "session.idle" comes only after all background commands have ended, so "assistant.idle" can end the turn too.
      if (event.type === 'session.idle' || (event.type === 'assistant.idle' && !adapter.isModelWaiting)) end.resolve();
    });
    try {
      await this.#whileAlive(async () => {
        await (this.#sent = this.#modelStopped.then(() => send(this.#requireSession())));
        await end.promise;
        await this.#allTold;
      });
      if (failure) throw failure;
    } finally {
      stopWaiting();
      unsubscribe();
    }
  }

  async #whileAlive<Value>(work: (client: CopilotClient) => Promise<Value>): Promise<Value> {
    // Without this check, the SDK would restart a client that was stopped.
    if (!this.#client || this.#isKilled) throw connectionLost('Copilot');
    return whileAlive(this.#client, this.#life, work(this.#client));
  }
}

/** Builds the list of tools and loads the tokenizer, because the first message would otherwise wait for them. */
async function warmUp({ rpc }: CopilotSession, modelId: string): Promise<void> {
  await rpc.tools.initializeAndValidate();
  await rpc.metadata.recomputeContextTokens({ modelId });
}
