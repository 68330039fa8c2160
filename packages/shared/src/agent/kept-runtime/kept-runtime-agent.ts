import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AbortReason, AgentEvent } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { refreshOAuthTokensIfNeeded } from '../../auth/index.ts';
import { getModelProvider } from '../../config/index.ts';
import { createLogger, findToolSource } from '../../utils/index.ts';
import { EventQueue } from '../backend/event-queue.ts';
import { PROVIDER_AWAITED } from '../backend/events/base-event-adapter.ts';
import { Outage } from '../backend/outage.ts';
import type { AgentEventStream, BackendConfig, LlmQuery, TurnRequest } from '../backend/types.ts';
import { BaseAgent } from '../base-agent.ts';
import { filterMcpServersForMiniAgent } from '../core/mini-agent.ts';
import { extractSkillContent } from '../core/skill-content.ts';
import { parseMcpName, type ToolCall, type ToolHints } from '../gate/tool-call.ts';
import { textIn } from '../interceptor/fields.ts';
import { buildMessage } from './message.ts';
import { RuntimeKeeper, type RuntimeSettings } from './runtime-keeper.ts';
import { getShortAnswer } from './short-answer.ts';
import type { Runtime, RuntimeKind, Verdict } from './types.ts';
import { within } from './waiting.ts';

const log = createLogger('agent');

interface KeptRuntimeTurn extends TurnRequest {
  events: EventQueue;
  stop: AbortController;
  stopReason?: AbortReason;
  runtime?: Runtime;
  /** The runtime has received the message and keeps it in the conversation. */
  isDelivered?: boolean;
  outage: Outage;
  /**
   * The work that tool results have started, such as submitting a plan or activating a source. Further calls wait for
   * it.
   */
  followUp: Promise<void>;
  /** Set by a stop. Resolves when all processes of the runtime have ended. */
  stopped?: Promise<void>;
}

/**
 * The events that are still reported after a stop: tool calls, and texts that the runtime has stored. The start of a call
 * is needed too, because Codex reports a call only after the user's answer, and the result alone does not say what was
 * called.
 */
const LAST_EVENTS: AgentEvent['type'][] = ['tool_start', 'tool_result', 'text_complete'];

/**
 * Matches the runtimes' errors for calls of a tool server that has ended or never answers. A server that was started
 * again may also never answer, because it does not know the old connection.
 */
const BROKEN_CONNECTION = /Transport closed|timed out awaiting/;

/** The time limit of an interrupt, which usually takes a tenth of a second. */
const INTERRUPT_LIMIT_MS = 3000;
const HINTS_LIMIT_MS = 20_000;
const STOPPED: Verdict = { kind: 'refuse', reason: 'The user has stopped you' };

/** An agent on Codex or Copilot. Their runtime keeps running between messages. */
export class KeptRuntimeAgent<Access> extends BaseAgent {
  readonly #kind: RuntimeKind<Access>;
  readonly #keeper: RuntimeKeeper<Access>;
  readonly #life = new AbortController();
  #turn: KeptRuntimeTurn | undefined;
  #turnEnd = Promise.resolve();
  /** Resolves when the runtime is prepared, or when that has failed. */
  #prepared = Promise.resolve();
  #preparation = new AbortController();

  constructor(kind: RuntimeKind<Access>, config: BackendConfig) {
    const model = config.session?.model || config.model || kind.defaultModel;
    super({ ...config, miniModel: config.miniModel ?? model }, model);
    this.#kind = kind;
    this.#keeper = new RuntimeKeeper(kind, {
      workspaceRoot: config.workspace.rootPath,
      sessionId: this.agentSessionId,
      env: config.envOverrides,
      listSessionTools: config.listSessionTools,
      judge: (call, cwd) => this.#judge(call, cwd),
      shorten: ({ name: toolName, input }, text) =>
        this.handleLargeToolResult(text, this.sessionDir, {
          toolName,
          input,
          intent: textIn(input._intent),
          userRequest: this.#turn?.message,
        }),
      onSilentServer: (name) => this.servers.leaveOut(name),
      callLlm: (input, signal) => this.answerLlmCall(input, signal),
    });
  }

  override prepare(): void {
    const { signal } = this.#preparation;
    const prepare = async () => {
      if (this.#turn || signal.aborted) return;
      const settings = await this.#readSettings();
      await this.#keeper.prepare(settings, this.conversation.id, signal);
    };
    // A failure is not reported, because the message will fail for the same reason and report it.
    this.#prepared = this.#prepared
      .then(prepare)
      .catch((error: unknown) => log.debug(`${this.#kind.name}: Not prepared: ${reasonOf(error)}`));
  }

  override endPreparation(): void {
    this.#preparation.abort();
    this.#preparation = new AbortController();
    this.#keeper.endPrepared();
  }

  forceAbort(reason: AbortReason = 'user_stop'): void {
    const turn = this.#turn;
    if (!turn || turn.stopReason) return;
    turn.stopReason = reason;
    turn.stop.abort();
    this.endPreparation(); // the turn may still wait for it
    const interrupted = turn.runtime && within(INTERRUPT_LIMIT_MS, 'no answer', turn.runtime.interrupt());
    this.toolJudge.refuseQuestions(); // the interrupt would otherwise wait for the answers
    // Ends the whole runtime after the interrupt, because the interrupt does not end detached processes.
    turn.stopped = Promise.resolve(interrupted)
      .catch((error: unknown) => log.debug(`${this.#kind.name}: Failed to interrupt turn: ${reasonOf(error)}`))
      .then(() => this.#keeper.end());
  }

  abort(reason?: AbortReason): Promise<void> {
    this.forceAbort(reason);
    return this.#turnEnd;
  }

  async runMiniCompletion(prompt: string): Promise<string | null> {
    try {
      return (await this.#ask({ prompt })).text || null;
    } catch (error) {
      log.debug(`${this.#kind.name}: No short answer: ${reasonOf(error)}`);
      return null;
    }
  }

  queryLlm(query: LlmQuery): Promise<{ text: string; model: string }> {
    return this.#ask(query, this.#turn?.stop.signal);
  }

  override destroy(): void {
    this.forceAbort('internal_error');
    this.endPreparation();
    this.#life.abort();
    void this.#keeper.end();
    super.destroy();
  }

  protected override async *runTurn(request: TurnRequest): AgentEventStream {
    const events = new EventQueue();
    const turn: KeptRuntimeTurn = {
      ...request,
      events,
      stop: new AbortController(),
      outage: new Outage(),
      followUp: Promise.resolve(),
    };
    this.#turn = turn;
    this.#turnEnd = this.#run(turn);
    try {
      yield* events.drain();
    } finally {
      // If the caller has stopped reading before the end of the turn, the turn is still running and must be stopped.
      if (this.#turn === turn) await this.abort('internal_error');
    }
  }

  override async readToolHints(server: string, tool: string): Promise<ToolHints> {
    const { runtime } = this.#turn ?? {};
    return runtime ? within(HINTS_LIMIT_MS, 'no answer', runtime.readToolHints(server, tool)) : {};
  }

  /** Runs the turn and reports its failure as an event. Never rejects. */
  async #run(turn: KeptRuntimeTurn): Promise<void> {
    const { events } = turn;
    let isRefused = false;
    try {
      await this.#answer(turn);
    } catch (failure) {
      if (!turn.stopReason) events.enqueue(this.#toEvent(failure));
      const isAlive = await turn.runtime?.isAlive();
      isRefused = Boolean(isAlive) && !turn.stopReason;
      // The commands of a runtime that has died are ended too, because the user sees their calls as failed.
      if (isAlive === false) await this.#keeper.end();
    }
    await turn.followUp;
    await turn.stopped;
    this.conversation.endTurn(turn, isRefused);
    this.#turn = undefined;
    this.#keeper.rest();
    if (turn.stopReason === 'user_stop') events.enqueue({ type: 'status', message: 'Interrupted' });
    events.enqueue({ type: 'complete' });
    events.complete();
  }

  async #answer(turn: KeptRuntimeTurn): Promise<void> {
    const { message, attachments, isCommand, thinkingLevel, stop } = turn;
    const runtime = await this.#provideRuntime(turn);
    stop.signal.throwIfAborted();
    turn.runtime = runtime;
    const tell = (event: AgentEvent) => this.#hear(turn, event);
    const compact = () => runtime.compact(tell);
    if (isCommand) return this.#untilServed(turn, compact, compact);

    const { workspace, session, agentConfig } = this.config;
    const { skillContents, cleanMessage } = extractSkillContent(message, {
      workspaceRootPath: workspace.rootPath,
      workingDirectory: session?.workingDirectory,
      skillSlugs: agentConfig?.skillSlugs,
    });
    const context = [...skillContents, ...this.buildMessageContext(), this.conversation.recoveryContext ?? ''];
    const level = this.isMiniAgent() ? 'off' : thinkingLevel;
    const outgoing = buildMessage(context, cleanMessage, attachments, level);
    const noteDelivery = () => {
      turn.isDelivered = true;
      this.conversation.markDelivered();
    };
    await this.#untilServed(
      turn,
      () => runtime.send(outgoing, tell, noteDelivery),
      () => runtime.resume(tell),
    );
    // Reported only now, because Codex starts the servers while it already works on the first message.
    this.servers.reportUnreachable([...runtime.unreachedServers]);
  }

  /** Starts an answer, and resumes it if the provider is busy or cannot be reached for a moment. */
  async #untilServed(turn: KeptRuntimeTurn, start: () => Promise<void>, resume: () => Promise<void>): Promise<void> {
    for (let attempt = start; ; attempt = resume) {
      try {
        return await attempt();
      } catch (failure) {
        const pauseMs = turn.stopReason ? undefined : turn.outage.getPauseAfter(this.#kind.explain(failure));
        if (pauseMs === undefined) throw failure;
        this.#hear(turn, PROVIDER_AWAITED);
        await sleep(pauseMs, undefined, { signal: turn.stop.signal });
      }
    }
  }

  async #provideRuntime({ message, stop, events }: KeptRuntimeTurn): Promise<Runtime> {
    await this.#prepared;
    const known = this.conversation.id;
    const { runtime, conversationId } = await this.#keeper.provide(await this.#readSettings(), known, stop.signal);
    if (conversationId === known) return runtime;
    if (known) {
      this.recoverConversation(message);
      events.enqueue({ type: 'info', message: 'Session expired, restoring context...' });
    }
    this.conversation.keepId(conversationId);
    return runtime;
  }

  async #readSettings(): Promise<RuntimeSettings<Access>> {
    const isMini = this.isMiniAgent();
    const servers = this.servers.listMcpServers();
    const access = await this.#kind.findAccess(this.config.connectionSlug ?? '').catch(async (error: unknown) => {
      // The user has removed the credentials, but the running process still has them, so it is ended.
      await this.#keeper.end();
      throw error;
    });
    return {
      access,
      model: this.#resolveModel(this.getModel()),
      systemPrompt: await this.promptBuilder.buildSystemPrompt(this.#kind.name),
      folder: this.workingFolder,
      tools: {
        servers: isMini ? filterMcpServersForMiniAgent(servers) : servers,
        apiSlugs: isMini ? [] : Object.keys(this.servers.apis),
      },
    };
  }

  #hear(turn: KeptRuntimeTurn, event: AgentEvent): void {
    if (turn.stopReason && !LAST_EVENTS.includes(event.type)) return;
    turn.events.enqueue(event);
    turn.outage.hear(event);
    if (event.type !== 'tool_result' || turn.stopReason) return;
    turn.followUp = turn.followUp
      .then(() => this.#followResult(turn, event))
      .catch((error: unknown) => log.debug(`${this.#kind.name}: After ${event.toolName}: ${reasonOf(error)}`));
  }

  async #followResult(turn: KeptRuntimeTurn, result: Extract<AgentEvent, { type: 'tool_result' }>): Promise<void> {
    const { server, tool = '' } = parseMcpName(result.toolName ?? '') ?? {};
    if (!result.isError)
      return server === 'session' ? this.handleSessionMcpToolCompletion(tool, result.input) : undefined;
    if (server && BROKEN_CONNECTION.test(result.result)) this.#keeper.noteBrokenServer(server);
    const { sourceSlug } = this.sourceManager.detectInactiveSourceToolError(result.toolName ?? '', result.result) ?? {};
    if (!sourceSlug) return;
    if (!(await this.onSourceActivationRequest?.(sourceSlug)) || turn.stopReason) return;
    turn.events.enqueue({ type: 'source_activated', sourceSlug, originalMessage: turn.originalMessage });
    this.forceAbort('redirect');
  }

  /** Refuses calls after the turn has ended, because a sub-agent can continue and the user would not see its work. */
  async #judge({ name, input }: ToolCall, cwd: string): Promise<Verdict> {
    const turn = this.#turn;
    const isOver = () => !turn || turn !== this.#turn || turn.stop.signal.aborted;
    const requestId = `perm-${randomUUID()}`;
    try {
      await turn?.followUp;
      // Renews the token of an API source here, because the program that sends the request can only read it.
      await refreshOAuthTokensIfNeeded(
        this.getAllSources().filter(({ config }) => config.type === 'api' && findToolSource(name, [config.slug])),
      );
      if (isOver()) return STOPPED;
      const verdict = await this.toolJudge.judge(requestId, name, input, cwd);
      if (isOver()) return STOPPED; // a stop also refuses the open questions, which the user has not answered
      if (verdict.kind === 'refuse') return verdict;
      const { updatedInput, wasAsked = false } = verdict;
      return { kind: 'allow', wasAsked, updatedInput };
    } catch (error) {
      return { kind: 'refuse', reason: `${name} cannot be judged, and does not run: ${reasonOf(error)}` };
    }
  }

  async #ask(query: LlmQuery, signal?: AbortSignal): Promise<{ text: string; model: string }> {
    // Codex has no Claude models, so the small model is used instead. Copilot may have the model, because it offers
    // models of several providers.
    const isForeign = this.#kind.provider === 'openai' && getModelProvider(query.model ?? '') === 'anthropic';
    const model = this.#resolveModel((!isForeign && query.model) || this.config.miniModel || this.getModel());
    const ending = AbortSignal.any([this.#life.signal, ...(signal ? [signal] : [])]);
    const answer = getShortAnswer(this.#kind, this.config.connectionSlug ?? '', { ...query, model }, ending);
    const text = await answer.catch((failure: unknown) => {
      const { code, message, originalError } = this.#kind.explain(failure);
      throw new Error(code === 'unknown_error' ? originalError : message, { cause: failure });
    });
    return { text, model };
  }

  #resolveModel(model: string): string {
    return this.#kind.resolveModel?.(model) ?? model;
  }

  #toEvent(failure: unknown): AgentEvent {
    const error = this.#kind.explain(failure);
    if (error.code !== 'unknown_error') return { type: 'typed_error', error };
    return { type: 'error', message: error.originalError || error.message };
  }
}
