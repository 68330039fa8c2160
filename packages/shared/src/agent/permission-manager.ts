import type { PermissionMode } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { createLogger } from '../utils/index.ts';
import {
  findCoverage,
  findGuardedCall,
  judgeGuardedCall,
  judgeInAskMode,
  judgeInExploreMode,
  toToolCall,
  type SessionContext,
  type ToolHints,
  type ToolPermissionResult,
} from './gate/index.ts';
import { cyclePermissionMode, getPermissionMode, setPermissionMode } from './mode-manager.ts';

export interface PermissionManagerConfig extends Omit<SessionContext, 'activeSourceSlugs' | 'workingDirectory'> {
  sessionId: string;
  /** The sources whose tools the agent has. Their own permission rules count. */
  getActiveSourceSlugs: () => Iterable<string>;
  getWorkingDirectory: () => string | undefined;
}

const log = createLogger('permissions');

/** Decides on the tool calls of one agent. What the user always allows holds as long as the agent lives. */
export class PermissionManager {
  readonly #config: PermissionManagerConfig;
  readonly #alwaysAllowed = new Set<string>();
  /** Where the runtime's shell was at the latest call. */
  #cwd: string | undefined;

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

  /** To be asked before every tool call, with the input as the model sent it. */
  evaluateToolCall(toolName: string, toolInput: unknown, cwd?: string, hints?: ToolHints): ToolPermissionResult {
    this.#cwd = cwd;
    const mode = this.getPermissionMode();
    const result = this.#judgeSafely(mode, toolName, toolInput, hints);
    // The input stays out of the log: it may hold keys.
    log.debug(`${toolName} in mode "${mode}" of session ${this.#config.sessionId}: ${result.kind}`);
    return result;
  }

  /**
   * What "always allow" would cover of the call that was judged last. Empty for a dangerous one, which is asked about each
   * time. To be found out before the next call is judged, because that may come from another folder.
   */
  findCoverage(toolName: string, toolInput: unknown): string[] {
    const call = toToolCall(toolName, toolInput);
    const session = this.#session();
    return findGuardedCall(call, session) === null ? (findCoverage(call, session) ?? []) : [];
  }

  /** Remembers the user's "always allow". */
  alwaysAllow(coverage: readonly string[]): void {
    for (const entry of coverage) this.#alwaysAllowed.add(entry);
  }

  /** The runtimes run a call when nobody answers for it. */
  #judgeSafely(mode: PermissionMode, toolName: string, toolInput: unknown, hints?: ToolHints): ToolPermissionResult {
    try {
      return this.#judge(mode, toolName, toolInput, hints);
    } catch (error) {
      return { kind: 'refuse', reason: `${toolName} cannot be judged, and does not run: ${reasonOf(error)}` };
    }
  }

  #judge(mode: PermissionMode, toolName: string, toolInput: unknown, hints?: ToolHints): ToolPermissionResult {
    const call = toToolCall(toolName, toolInput);
    const guarded = judgeGuardedCall(call, this.#session(), mode);
    if (guarded) return guarded;
    if (mode === 'allow-all') return { kind: 'allow' };
    if (mode === 'ask') return judgeInAskMode(call, this.#session(), this.#alwaysAllowed);
    return judgeInExploreMode(call, { ...this.#session(), hints });
  }

  #session(): SessionContext {
    const { getActiveSourceSlugs, getWorkingDirectory, ...config } = this.#config;
    const activeSourceSlugs = [...getActiveSourceSlugs()];
    return { ...config, activeSourceSlugs, workingDirectory: getWorkingDirectory(), cwd: this.#cwd };
  }
}
