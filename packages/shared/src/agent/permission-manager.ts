import type { PermissionMode } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { createLogger } from '../utils/index.ts';
import {
  askAbout,
  changesPrompts,
  judgeGuardedCall,
  judgeInAskMode,
  judgeInExploreMode,
  toToolCall,
  type SessionContext,
  type ToolCall,
  type ToolHints,
  type ToolPermissionResult,
} from './gate/index.ts';
import { cyclePermissionMode, getPermissionMode, setPermissionMode } from './mode-manager.ts';

export interface PermissionManagerConfig extends Omit<SessionContext, 'activeSourceSlugs' | 'workingDirectory'> {
  sessionId: string;
  /** Returns the sources whose tools the agent has. Their own permission rules apply too. */
  getActiveSourceSlugs: () => Iterable<string>;
  getWorkingDirectory: () => string | undefined;
}

type CallContext = Pick<SessionContext, 'cwd' | 'hints'>;

const log = createLogger('permissions');

/** Decides on the tool calls of one agent. The answers "always allow" are kept as long as this object exists. */
export class PermissionManager {
  readonly #config: PermissionManagerConfig;
  readonly #alwaysAllowed = new Set<string>();

  constructor(config: PermissionManagerConfig) {
    this.#config = config;
  }

  getPermissionMode(): PermissionMode {
    return getPermissionMode(this.#config.sessionId);
  }

  setPermissionMode(mode: PermissionMode): void {
    setPermissionMode(this.#config.sessionId, mode);
  }

  cyclePermissionMode(enabledModes?: readonly PermissionMode[]): PermissionMode {
    return cyclePermissionMode(this.#config.sessionId, enabledModes);
  }

  /**
   * Call this before every tool call, with the input as the model sent it. `cwd` is the current folder of the runtime's
   * shell.
   */
  evaluateToolCall(toolName: string, toolInput: unknown, cwd?: string, hints?: ToolHints): ToolPermissionResult {
    const mode = this.getPermissionMode();
    const result = this.#judgeSafely(mode, toolName, toolInput, { cwd, hints });
    // The input is not logged, because it can contain keys.
    log.debug(`${toolName} in mode "${mode}" of session ${this.#config.sessionId}: ${result.kind}`);
    return result;
  }

  alwaysAllow(covers: readonly string[]): void {
    for (const entry of covers) this.#alwaysAllowed.add(entry);
  }

  /** Whether earlier answers cover all these calls. False for an empty list, because it stands for a dangerous call. */
  isAlwaysAllowed(covers: readonly string[]): boolean {
    return covers.length > 0 && covers.every((entry) => this.#alwaysAllowed.has(entry));
  }

  /** Refuses the call when judging it throws, because the runtimes run a call that gets no decision. */
  #judgeSafely(mode: PermissionMode, toolName: string, toolInput: unknown, context: CallContext): ToolPermissionResult {
    try {
      return this.#judge(mode, toToolCall(toolName, toolInput), this.#describeSession(context));
    } catch (error) {
      return { kind: 'refuse', reason: `${toolName} cannot be judged, and does not run: ${reasonOf(error)}` };
    }
  }

  #judge(mode: PermissionMode, call: ToolCall, session: SessionContext): ToolPermissionResult {
    const guarded = judgeGuardedCall(call, session, mode);
    if (guarded && mode !== 'safe') return guarded;
    if (mode === 'allow-all') return changesPrompts(call) ? askAbout(call, session) : { kind: 'allow' };
    if (mode === 'ask') return judgeInAskMode(call, session, this.#alwaysAllowed);
    const judged = judgeInExploreMode(call, session);
    // If both refuse the call, the second reason helps the agent more, because the search for secrets has to guess what
    // an unknown program reads.
    return judged.kind === 'refuse' ? judged : (guarded ?? judged);
  }

  #describeSession(context: CallContext): SessionContext {
    const { getActiveSourceSlugs, getWorkingDirectory, ...config } = this.#config;
    const activeSourceSlugs = [...getActiveSourceSlugs()];
    return { ...config, activeSourceSlugs, workingDirectory: getWorkingDirectory(), ...context };
  }
}
