import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { HookCallback } from '@anthropic-ai/claude-agent-sdk';
import type { PendingPrompt } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import type { RuntimeHooks } from '../agent/backend/types.ts';
import {
  AGENT_EVENTS,
  validateHooksConfig,
  type HookEvent,
  type HookMatcher,
  type HooksConfig,
} from '../hooks/index.ts';
import { SchedulerService, type Tick } from '../scheduler/index.ts';
import { createLogger } from '../utils/index.ts';
import { CommandExecutor } from './command-executor.ts';
import { buildEnvFromPayload, buildEnvFromSdkInput, type Variables } from './environment.ts';
import { WorkspaceEventBus } from './event-bus.ts';
import { HookEventLogger } from './event-log.ts';
import {
  compareSnapshots,
  timeOf,
  type AppEvent,
  type EventPayload,
  type HookSystemMetadataSnapshot,
} from './events.ts';
import { hooksOfType, matcherMatches, type MatchedHook } from './matching.ts';
import { toPendingPrompt } from './prompts.ts';

interface HookSystemOptions {
  workspaceRootPath: string;
  workspaceId: string;
  /**
   * Called with all prompts that one event starts. Each prompt is for a new session. The hook system does not wait for
   * the result.
   */
  onPromptsReady?: (prompts: PendingPrompt[]) => void;
  /** Called at every scheduler tick, which is once a minute. `time` is the time of the tick in milliseconds. */
  onTick?: (time: number) => void;
  /** Whether the user has removed the workspace from the list. If so, no command runs. */
  isRemoved?: () => boolean;
}

/** How long the Claude runtime waits for the commands of one matcher. */
const SDK_TIMEOUT_SECONDS = 30;

const log = createLogger('hook-system');

/** Runs the hooks in a workspace's hooks.json, when its sessions change and at scheduled times. */
export class HookSystem {
  readonly #options: HookSystemOptions;
  readonly #eventBus: WorkspaceEventBus;
  readonly #eventLog: HookEventLogger;
  readonly #executor: CommandExecutor;
  readonly #scheduler = new SchedulerService((tick) => this.#emitTick(tick));
  readonly #lastKnownMetadata = new Map<string, HookSystemMetadataSnapshot>();
  /** By session: a promise that resolves when the session's last change has been handled. */
  readonly #emissions = new Map<string, Promise<void>>();
  #config: HooksConfig = { hooks: {} };
  #disposal?: Promise<void>;

  constructor(options: HookSystemOptions) {
    this.#options = options;
    this.#eventLog = new HookEventLogger(options.workspaceRootPath, options.workspaceId);
    this.#executor = new CommandExecutor(options.workspaceRootPath);
    this.#eventBus = new WorkspaceEventBus([
      (event, payload) => this.#runHooks(event, payload),
      (event, payload) => this.#eventLog.log(event, payload),
      (event, payload) => event === 'SchedulerTick' && options.onTick?.(timeOf(payload).getTime()),
    ]);
    const { errors } = this.reloadConfig();
    if (errors.length > 0) log.warn('Invalid hooks.json:', errors);
  }

  startScheduler(): void {
    this.#scheduler.start();
  }

  /** Reads hooks.json again. Keeps the current hooks if the file is invalid. */
  reloadConfig(): { success: boolean; hookCount: number; errors: string[] } {
    const { config, errors } = readHooks(join(this.#options.workspaceRootPath, 'hooks.json'));
    if (config) this.#config = config;
    const matchers = Object.values(config?.hooks ?? {}).flat();
    return { success: config !== null, hookCount: matchers.flatMap(({ hooks }) => hooks).length, errors };
  }

  /** Sets the session's state without triggering events. */
  setInitialSessionMetadata(sessionId: string, snapshot: HookSystemMetadataSnapshot): void {
    this.#lastKnownMetadata.set(sessionId, { ...snapshot, labels: snapshot.labels?.slice() });
  }

  removeSessionMetadata(sessionId: string): void {
    this.#lastKnownMetadata.delete(sessionId);
  }

  /**
   * Triggers an event for each difference from the last snapshot, one after the other. Returns the names of the events.
   */
  async updateSessionMetadata(sessionId: string, snapshot: HookSystemMetadataSnapshot): Promise<AppEvent[]> {
    // There must be no `await` between comparing and storing the snapshot. The session may change again while the
    // commands run, and the next call must compare with this snapshot.
    const changes = [...compareSnapshots(this.#lastKnownMetadata.get(sessionId) ?? {}, snapshot)];
    this.setInitialSessionMetadata(sessionId, snapshot);
    if (changes.length === 0) return [];

    const common = { sessionId, sessionName: snapshot.sessionName, ...this.#stamp() };
    const emission = Promise.resolve(this.#emissions.get(sessionId)).then(async () => {
      for (const [event, fields] of changes) await this.#eventBus.emit(event, { ...common, ...fields });
    });
    this.#emissions.set(sessionId, emission);
    await emission;
    if (this.#emissions.get(sessionId) === emission) this.#emissions.delete(sessionId);
    const events = changes.map(([event]) => event);
    log.debug(`Emitted ${events.length} events for session ${sessionId}: ${events.join(', ')}`);
    return events;
  }

  emitLabelConfigChange(): Promise<void> {
    return this.#eventBus.emit('LabelConfigChange', this.#stamp());
  }

  /**
   * Returns the hooks that the Claude runtime runs during one turn. The runtime itself checks the patterns of the
   * hooks. The hooks cannot block the runtime or change what it does.
   */
  buildSdkHooks(): RuntimeHooks {
    const hooks: RuntimeHooks = {};
    for (const event of AGENT_EVENTS) {
      const matchers = this.#config.hooks[event];
      if (!matchers?.length) continue;
      hooks[event] = matchers
        .filter(({ enabled }) => enabled !== false)
        .map((matcher) => ({
          matcher: matcher.matcher,
          timeout: SDK_TIMEOUT_SECONDS,
          hooks: [this.#toSdkCallback(event, matcher)],
          definition: matcher,
        }));
    }
    return hooks;
  }

  /**
   * Resolves when all commands have ended and every event is in the log, including events that waited for a command.
   */
  dispose(): Promise<void> {
    return (this.#disposal ??= this.#end());
  }

  async #end(): Promise<void> {
    this.#scheduler.stop();
    this.#config = { hooks: {} };
    await this.#executor.dispose();
    await Promise.all(this.#emissions.values());
    this.#eventBus.dispose();
    await this.#eventLog.flush();
  }

  #stamp(): EventPayload {
    return { workspaceId: this.#options.workspaceId, timestamp: Date.now() };
  }

  #emitTick({ localTime, timestamp }: Tick): Promise<void> {
    return this.#eventBus.emit('SchedulerTick', { ...this.#stamp(), localTime, utcTime: timestamp });
  }

  async #runHooks(event: AppEvent, payload: EventPayload): Promise<void> {
    const matchers = this.#config.hooks[event]?.filter((matcher) => matcherMatches(matcher, event, payload)) ?? [];
    const variables = buildEnvFromPayload(event, payload);
    const commands = hooksOfType('command', matchers).map((hook) => this.#runCommand(event, hook, variables));
    const prompts = hooksOfType('prompt', matchers).map((hook) => toPendingPrompt(event, hook, variables));
    if (prompts.length > 0) this.#options.onPromptsReady?.(prompts);
    await Promise.all(commands);
  }

  #toSdkCallback(event: (typeof AGENT_EVENTS)[number], matcher: HookMatcher): HookCallback {
    return async (input, _, { signal }) => {
      const variables = buildEnvFromSdkInput(event, input);
      for (const hook of hooksOfType('command', [matcher])) {
        if (signal.aborted) return { continue: false, reason: 'Aborted' };
        await this.#runCommand(event, hook, variables);
      }
      return { continue: true };
    };
  }

  /** Never rejects. Ignores what the command prints. */
  async #runCommand(event: HookEvent, hook: MatchedHook<'command'>, variables: Variables): Promise<void> {
    const { command, timeout, matcher } = hook;
    if (this.#options.isRemoved?.()) {
      log.warn(`Passed over, as the workspace was removed: ${command}`);
      return;
    }
    const start = performance.now();
    try {
      const options = { variables, timeout, permissionMode: matcher.permissionMode };
      const { success, blocked, stderr } = await this.#executor.executeCommand(command, options);
      if (blocked) log.warn(`Blocked command in ${event}: ${command} - ${stderr}`);
      else if (!success) log.warn(`Command failed in ${event}: ${command}`, stderr);
      else log.debug(`Success: ${command} (${Math.round(performance.now() - start)}ms)`);
    } catch (error) {
      log.error(`Hook failed for ${event}:`, error);
    }
  }
}

function readHooks(file: string): { config: HooksConfig | null; errors: string[] } {
  try {
    return validateHooksConfig(existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {});
  } catch (error) {
    return { config: null, errors: [`Failed to parse JSON: ${reasonOf(error)}`] };
  }
}
