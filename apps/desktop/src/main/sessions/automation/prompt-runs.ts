import { setTimeout as sleep } from 'node:timers/promises';
import type { PendingPrompt, Workspace } from '@zorva-agent/core';
import { takeMessages } from '@zorva-agent/shared/agents';
import { createLogger } from '@zorva-agent/shared/utils';
import type { SendMessage } from '../agent/sign-in-requests.ts';
import { dropAgent, type ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { executePromptHook } from './prompt-hooks.ts';

interface Run {
  origin?: string;
  /** Undefined until the session has been created. */
  session?: ManagedSession;
}

const log = createLogger('session');

/** Starts the sessions that answer the prompts of a workspace's hooks, schedules and heartbeats. */
export class PromptRuns {
  readonly #registry: SessionRegistry;
  readonly #workspace: Pick<Workspace, 'id' | 'rootPath'>;
  readonly #sendMessage: SendMessage;
  readonly #running = new Set<Run>();
  #isDisposed = false;

  constructor(registry: SessionRegistry, workspace: Pick<Workspace, 'id' | 'rootPath'>, sendMessage: SendMessage) {
    this.#registry = registry;
    this.#workspace = workspace;
    this.#sendMessage = sendMessage;
  }

  /** Runs all prompts at the same time. Resolves when they have ended, and never rejects. */
  async start(prompts: PendingPrompt[]): Promise<void> {
    const heldUp = prompts.filter((pending) => this.#isHeldUp(pending));
    for (const { origin } of heldUp) log.warn(`Skipped the ${origin}: its last run has not ended`);
    await Promise.all(prompts.filter((pending) => !heldUp.includes(pending)).map((pending) => this.#run(pending)));
  }

  /** Prevents new runs. Sessions that are already running continue until the session manager ends all sessions. */
  dispose(): void {
    this.#isDisposed = true;
  }

  /**
   * Checks whether to skip this run, because an earlier run of the same hook, schedule or heartbeat has not ended.
   * Without this check, runs that wait for the user could pile up for days, and each of them would keep a runtime
   * alive.
   */
  #isHeldUp({ origin, waitsFor }: PendingPrompt): boolean {
    const earlier = [...this.#running].filter((run) => run.origin === origin);
    if (waitsFor === 'end') return earlier.length > 0;
    return waitsFor === 'permission' && earlier.some(({ session }) => session?.agent?.hasOpenQuestions);
  }

  async #run(pending: PendingPrompt): Promise<void> {
    const { origin, agentSlug } = pending;
    const run: Run = { origin };
    const send: SendMessage = async (session, text, options) => {
      run.session = session;
      log.info(`Created session ${session.id} for the ${origin}`);
      if (this.#isDisposed) return;
      await this.#sendMessage(session, text, options);
      // Also waits for a second turn, which begins at once if the agent has activated a source.
      while (session.turn) await sleep(100);
      // Ends the agent, because Codex and Copilot would otherwise keep the runtime of each run for a while.
      dropAgent(session);
    };
    this.#running.add(run);
    try {
      const delivery = agentSlug ? takeMessages(this.#workspace.id, agentSlug) : null;
      await executePromptHook(this.#registry, this.#workspace, pending, send, delivery?.text).finally(() => {
        // If the application ends first, the outcome of the run is unknown. The messages for the agent are then
        // delivered again after the next start.
        if (!this.#isDisposed) delivery?.settle(run.session !== undefined && isAnswered(run.session));
      });
    } catch (error) {
      log.error(`Failed to run the ${origin}:`, error);
    } finally {
      this.#running.delete(run);
    }
  }
}

/**
 * Whether the session's last turn has succeeded. `sendMessage` does not return this, so the conversation is checked.
 */
function isAnswered({ messages, wasInterrupted, isDeleted }: ManagedSession): boolean {
  const answer = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  return !wasInterrupted && !isDeleted && answer.length > 0 && answer.every(({ role }) => role !== 'error');
}
