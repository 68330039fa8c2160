import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Options, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import type { AbortReason, AgentEvent, ThinkingLevel, TurnUsage, TypedError } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import {
  DEFAULT_MODEL,
  formatPreferencesForPrompt,
  getDefaultSummarizationModel,
  isClaudeModel,
} from '../../config/index.ts';
import { loadAllSkills } from '../../skills/index.ts';
import { createLogger, toServerName } from '../../utils/index.ts';
import { PROVIDER_AWAITED } from '../backend/events/base-event-adapter.ts';
import { ClaudeEventAdapter, getResultError } from '../backend/events/index.ts';
import { Outage } from '../backend/outage.ts';
import type { AgentEventStream, BackendConfig, LlmQuery, TurnRequest } from '../backend/types.ts';
import { BaseAgent } from '../base-agent.ts';
import { resetClaudeConfigCheck } from '../core/claude-config.ts';
import { filterMcpServersForMiniAgent, MINI_AGENT_TOOLS } from '../core/mini-agent.ts';
import {
  isConversationLost,
  isRuntimeConfigDamaged,
  mapSDKErrorToTypedError,
  type FailedRun,
} from '../errors/index.ts';
import type { ToolHints } from '../gate/index.ts';
import { getLastApiError, toolMetadataStore } from '../interceptor/index.ts';
import { getThinkingTokens } from '../thinking-levels.ts';
import { findRuntimeAccess, startClaudeRun, type ClaudeRun } from './claude-run.ts';
import type { ClaudeTurn } from './claude-turn.ts';
import { explainFailure } from './failure.ts';
import { startedAsTested } from './local-server.ts';
import { createPreferencesServer } from './preferences-server.ts';
import { RunProvider, type RunSettings } from './run-provider.ts';
import { getShortAnswer } from './short-answer.ts';
import { linkSkillPlugins, nameWorkspacePlugin } from './skill-plugins.ts';
import { findStoredConversation } from './stored-conversations.ts';
import { createToolGate } from './tool-gate.ts';
import { buildCommand, buildSDKUserMessage } from './user-message.ts';
import { withoutMessage } from './without-message.ts';

const log = createLogger('claude');
const NO_ANSWER = 'The agent ended without an answer';
const CONTINUE =
  'The connection was lost while you answered. Your unfinished text or tool call was dropped: write it again, and go on.';
const PREFERENCES_CHANGED =
  'Note: Your preferences changed since this session started. Start a new session to apply changes.';

/** An agent on the Claude runtime. Each message gets a new run of the runtime. */
export class ClaudeAgent extends BaseAgent {
  readonly #runs = new RunProvider((settings) => this.#startRun(settings));
  #turn: ClaudeTurn | undefined;
  #hasToldOfPreferences = false;

  constructor(config: BackendConfig) {
    super(config, DEFAULT_MODEL);
  }

  forceAbort(reason: AbortReason = 'user_stop'): void {
    const turn = this.#turn;
    if (!turn || turn.stopReason) return;
    turn.stopReason = reason;
    turn.stop.abort();
    // The runtime must be stopped before its questions are refused, because the model would otherwise continue after
    // the refusals.
    if (turn.isDelivered) turn.run?.interrupt();
    else turn.run?.kill();
    this.toolJudge.refuseQuestions();
  }

  async abort(reason?: AbortReason): Promise<void> {
    const run = this.#turn?.run;
    this.forceAbort(reason);
    await run?.ended;
  }

  override prepare(): void {
    if (!this.#turn) this.#runs.prepare(this.#readSettings(this.getThinkingLevel()));
  }

  override endPreparation(): void {
    this.#runs.endPrepared();
  }

  async runMiniCompletion(prompt: string): Promise<string | null> {
    const { miniModel: model } = this.config;
    if (!model) return null;
    try {
      return (await getShortAnswer({ prompt, model }, this.#connection)) || null;
    } catch (error) {
      log.debug(`No short answer: ${reasonOf(error)}`);
      return null;
    }
  }

  async queryLlm(query: LlmQuery): Promise<{ text: string }> {
    const model = query.model ?? this.config.miniModel ?? getDefaultSummarizationModel();
    return { text: await getShortAnswer({ ...query, model }, this.#connection) };
  }

  override clearHistory(): void {
    super.clearHistory();
    this.#hasToldOfPreferences = false;
  }

  override destroy(): void {
    this.forceAbort('internal_error');
    this.#turn?.run?.kill();
    this.endPreparation();
    super.destroy();
  }

  protected override async *runTurn(request: TurnRequest): AgentEventStream {
    const turn: ClaudeTurn = {
      ...request,
      id: randomUUID(),
      stop: new AbortController(),
      outage: new Outage(),
    };
    this.#turn = turn;
    try {
      if (this.#haveNewPreferences()) yield { type: 'info', message: PREFERENCES_CHANGED };
      yield* this.#answer(turn);
    } catch (error) {
      yield* this.#tellFailure(error);
    } finally {
      turn.run?.kill(); // the caller may have stopped reading in the middle of the turn
      this.conversation.endTurn(turn);
      this.#turn = undefined;
    }
  }

  /**
   * Returns the hints of the tools with this name. There can be two such tools, because the runtime replaces special
   * characters in tool names with "_". They count as read-only only if both only read.
   */
  override async readToolHints(server: string, tool: string): Promise<ToolHints> {
    const servers = (await this.#turn?.run?.messages.mcpServerStatus()) ?? [];
    const tools = servers.find(({ name }) => name === server)?.tools ?? [];
    const hints = tools
      .filter(({ name }) => name.replace(/[^\w-]/g, '_') === tool)
      .map(({ annotations }) => annotations ?? {});
    return {
      // The runtime does not distinguish `false` from a missing hint, so both become undefined.
      readOnlyHint: (hints.length > 0 && hints.every(({ readOnly }) => readOnly)) || undefined,
      destructiveHint: hints.some(({ destructive }) => destructive) || undefined,
    };
  }

  get #connection() {
    const { connectionSlug, envOverrides } = this.config;
    return { connectionSlug, envOverrides };
  }

  /**
   * Returns true once after the preferences have changed, so that the user learns that this session still uses the old
   * ones.
   */
  #haveNewPreferences(): boolean {
    const isNews =
      !this.#hasToldOfPreferences && formatPreferencesForPrompt() !== this.promptBuilder.formatPreferences();
    this.#hasToldOfPreferences ||= isNews;
    return isNews;
  }

  async *#answer(turn: ClaudeTurn): AgentEventStream {
    turn.isDelivered = false;
    const { run, isPrepared } = await this.#runs.provide(this.#readSettings(turn.thinkingLevel));
    turn.run = run;
    if (turn.stopReason) run.kill();
    else run.send((turn.built ??= this.#buildMessage(turn)));
    const adapter = new ClaudeEventAdapter({
      sessionDir: this.sessionDir,
      mapSDKError: (report) => mapSDKErrorToTypedError({ ...report, apiError: getLastApiError(run.id) }),
    });
    let failure: unknown = new Error(NO_ANSWER);
    let leavesCommands = false;
    try {
      for await (const message of run.messages) {
        if (message.type === 'system' && message.subtype === 'init') {
          turn.isDelivered = true;
          if (!turn.isCommand) this.conversation.markDelivered();
          this.servers.reportUnreachable(run.unreachableServers);
        }
        const isResult = message.type === 'result';
        if (isResult && turn.stopReason) break;
        const error = getResultError(message);
        // Skips the message about a lost conversation. The SDK also throws this error, and it is handled after the
        // loop.
        if (error !== null && isConversationLost({ error, stderr: '' })) continue;
        if (message.session_id) this.conversation.keepId(message.session_id);
        // The runtime does not repeat a request if a part of the answer was complete when the rest broke off.
        const hasBrokenOff = error !== null && adapter.isAnswering && !turn.isCommand;
        const events = adapter.adapt(message);
        const failed = hasBrokenOff && events.find((event) => event.type === 'typed_error');
        const pauseMs = failed ? turn.outage.getPauseAfter(failed.error) : undefined;
        if (pauseMs !== undefined) {
          yield* events.filter(({ type }) => type === 'text_complete');
          yield PROVIDER_AWAITED;
          await sleep(pauseMs, undefined, { signal: turn.stop.signal });
          run.send(buildCommand(CONTINUE));
          continue;
        }
        if (isResult) {
          turn.run = undefined;
          run.close({ leavesCommands });
        }
        for (const event of events) {
          turn.outage.hear(event);
          leavesCommands ||= event.type === 'shell_backgrounded';
          if (event.type === 'typed_error') await this.#takeBackRefusedFiles(turn, event.error);
          const told = await this.#activateSource(event, turn);
          yield told;
          if (told.type === 'source_activated') return;
        }
        if (isResult) return;
      }
    } catch (error) {
      failure = error;
    }

    run.kill();
    yield* adapter.flushPending({ wasStopped: Boolean(turn.stopReason) });
    if (turn.stopReason) {
      if (turn.stopReason === 'user_stop') yield { type: 'status', message: 'Interrupted' };
      yield { type: 'complete', usage: adapter.getUsage() };
      return;
    }
    await run.ended;
    // A prepared run can have ended before it received the message, which says nothing about the conversation.
    if (isPrepared && !turn.isDelivered) return yield* this.#answer(turn);
    const note = turn.isRetry ? null : this.#prepareRetry(turn, { error: failure, stderr: run.stderr });
    if (note === null) return yield* this.#tellFailure(failure, run, adapter.getUsage());
    yield { type: 'info', message: note };
    yield* this.#answer(turn);
  }

  /**
   * Prepares a second attempt to answer the message. Returns a note for the user, or null if a second attempt would
   * fail in the same way.
   */
  #prepareRetry(turn: ClaudeTurn, end: Pick<FailedRun, 'error' | 'stderr'>): string | null {
    turn.isRetry = true;
    // If the runtime cannot read a part of the stored conversation, it ends at once without sending a message.
    const isUnreadable = this.conversation.id && !turn.isDelivered && reasonOf(end.error) === NO_ANSWER;
    if (isUnreadable || isConversationLost(end)) {
      this.recoverConversation(turn.message);
      turn.built = undefined;
      return 'Session expired, restoring context...';
    }
    if (!isRuntimeConfigDamaged(end)) return null;
    resetClaudeConfigCheck();
    return 'Repairing configuration file...';
  }

  async *#tellFailure(error: unknown, run?: ClaudeRun, usage?: TurnUsage): AgentEventStream {
    const { connectionSlug } = this.#connection;
    yield { type: 'typed_error', error: await explainFailure({ error, run, cwd: this.workingFolder, connectionSlug }) };
    yield { type: 'complete', usage };
  }

  /**
   * If the event says that the model has called a tool of an inactive source, activates the source. Returns the event
   * to report instead.
   */
  async #activateSource(event: AgentEvent, turn: ClaudeTurn): Promise<AgentEvent> {
    if (event.type !== 'tool_result' || !event.isError || turn.stopReason || !this.onSourceActivationRequest) {
      return event;
    }
    const error = this.sourceManager.detectInactiveSourceToolError(event.toolName ?? '', event.result);
    if (!error) return event;
    const { sourceSlug } = error;
    try {
      const isActive = await this.onSourceActivationRequest(sourceSlug);
      // If the user has stopped the turn in the meantime, "source_activated" must not be reported, because it would
      // send the message again.
      if (turn.stopReason) return event;
      if (isActive) return { type: 'source_activated', sourceSlug, originalMessage: turn.originalMessage };
      const result = `Source "${sourceSlug}" could not be activated. It may require authentication. Please check the source status in the sources panel.`;
      return { ...event, result };
    } catch (failure) {
      log.debug(`Could not activate source "${sourceSlug}": ${reasonOf(failure)}`);
      return event;
    }
  }

  /**
   * Removes the message with refused files from the conversation, because the provider would refuse them again with
   * every later message. The next message repeats the text and the files' paths.
   */
  async #takeBackRefusedFiles({ id, message, attachments }: ClaudeTurn, { code }: TypedError): Promise<void> {
    const isRefused = code === 'image_too_large' || code === 'invalid_request';
    if (!isRefused || !this.conversation.id || !attachments.some(({ base64 }) => base64)) return;
    try {
      const conversationId = await withoutMessage(this.conversation.id, id, this.workingFolder);
      if (conversationId) this.conversation.keepId(conversationId);
      else this.conversation.dropId();
      this.conversation.undelivered = {
        message,
        attachments: attachments.map((file) => ({ ...file, base64: undefined })),
      };
    } catch (failure) {
      log.debug(`Could not take back the refused files: ${reasonOf(failure)}`);
    }
  }

  #buildMessage({ id, message, attachments, isCommand }: ClaudeTurn): SDKUserMessage {
    if (isCommand) return { ...buildCommand(message), uuid: id };
    const context = this.buildMessageContext();
    if (this.conversation.recoveryContext) context.push(this.conversation.recoveryContext);
    return { ...buildSDKUserMessage(context, message, attachments), uuid: id };
  }

  async #readSettings(thinkingLevel: ThinkingLevel): Promise<RunSettings> {
    const { workspace, session, hookSystem } = this.config;
    const { id: conversationId } = this.conversation;
    const model = this.getModel();
    const isMini = this.isMiniAgent();
    nameWorkspacePlugin(workspace); // before the prompt is built, because the prompt contains this name
    const systemPrompt = await this.promptBuilder.buildSystemPrompt();
    const mayThink = isClaudeModel(model) && !isMini;
    return {
      access: await findRuntimeAccess(this.#connection),
      options: {
        cwd: this.workingFolder,
        resume: conversationId ? (findStoredConversation(conversationId) ?? conversationId) : undefined,
        includePartialMessages: true,
        model,
        maxThinkingTokens: mayThink ? getThinkingTokens(thinkingLevel, model) : 0,
        // Newer models ignore the token limit and choose the number of thinking tokens by this effort.
        effort: mayThink && thinkingLevel === 'max' ? 'max' : undefined,
        systemPrompt: isMini ? systemPrompt : { type: 'preset', preset: 'claude_code', append: systemPrompt },
        tools: isMini ? MINI_AGENT_TOOLS : { type: 'preset', preset: 'claude_code' },
      },
      servers: this.servers.listMcpServers(),
      apis: this.getAllSources().filter(({ config }) => Object.hasOwn(this.servers.apis, config.slug)),
      skills: loadAllSkills(workspace.rootPath, session?.workingDirectory),
      hooks: hookSystem?.buildSdkHooks() ?? {},
    };
  }

  async #startRun({ access, options, servers, skills, hooks }: RunSettings): Promise<ClaudeRun> {
    const mcpServers = await this.#buildServers(servers);
    const run: ClaudeRun = await startClaudeRun({
      access,
      sessionDir: this.sessionDir,
      options: {
        ...options,
        ...createToolGate(
          async (id, name, input, cwd) =>
            this.#turn?.run !== run || this.#turn.stopReason
              ? { kind: 'refuse', reason: 'The user has stopped you' }
              : this.toolJudge.judge(`perm-${id}`, name, input, cwd),
          hooks,
        ),
        mcpServers: this.isMiniAgent() ? filterMcpServersForMiniAgent(mcpServers) : mcpServers,
        plugins: linkSkillPlugins(this.sessionDir, this.config.workspace, skills),
      },
      onSilentServer: (name) => this.servers.leaveOut(name),
    });
    return run;
  }

  async #buildServers(external: RunSettings['servers']): Promise<NonNullable<Options['mcpServers']>> {
    const session = await this.config.createSessionTools?.(this.sessionToolCallbacks);
    const servers = Object.entries(external).map(([name, server]) => [name, startedAsTested(server)]);
    const apiContext = {
      sessionPath: this.sessionDir,
      summarize: this.getSummarizeCallback(),
      hasTransformData: true,
      findIntent: (callId: string) => toolMetadataStore.get(callId, this.sessionDir)?.intent,
    };
    const apis = Object.entries(this.servers.apis).map(async ([slug, create]) => [
      toServerName(slug),
      await create(apiContext),
    ]);
    return {
      preferences: await createPreferencesServer(),
      ...(session && { session }),
      ...Object.fromEntries(servers),
      ...Object.fromEntries(await Promise.all(apis)),
    };
  }
}
