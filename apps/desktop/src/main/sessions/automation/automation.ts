import type { PendingPrompt, Workspace } from '@zorva-agent/core';
import { evaluateAgentSchedules, HeartbeatController, releaseTakenMessages } from '@zorva-agent/shared/agents';
import { loadStoredConfig } from '@zorva-agent/shared/config';
import { HookSystem, type HookSystemMetadataSnapshot } from '@zorva-agent/shared/hook-system';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import type { SendMessage } from '../agent/sign-in-requests.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { PromptRuns } from './prompt-runs.ts';

/** Returns undefined while the workspace's folder is missing. */
export type AutomationOf = (workspaceId: string) => Automation | undefined;

const log = createLogger('session');

/** Runs the hooks of one workspace, and the schedules and heartbeats of its agents. It needs no window. */
export class Automation {
  readonly hookSystem: HookSystem;
  readonly #registry: SessionRegistry;
  readonly #workspaceId: string;
  readonly #heartbeats: HeartbeatController;
  readonly #runs: PromptRuns;
  #stopObserving?: () => void;

  constructor(registry: SessionRegistry, workspace: Pick<Workspace, 'id' | 'rootPath'>, sendMessage: SendMessage) {
    const { id: workspaceId, rootPath: workspaceRootPath } = workspace;
    const run = (prompts: PendingPrompt[]) => void this.#runs.start(prompts);
    this.#registry = registry;
    this.#workspaceId = workspaceId;
    this.#runs = new PromptRuns(registry, workspace, sendMessage);
    this.#heartbeats = new HeartbeatController(workspaceId, run);
    this.hookSystem = new HookSystem({
      workspaceRootPath,
      workspaceId,
      onPromptsReady: run,
      onTick: (time) => run(evaluateAgentSchedules(workspaceId, time)),
      // Keeps the commands of a removed workspace from running. Prompts need no such check, because no session can be
      // created in a removed workspace.
      isRemoved: () => loadStoredConfig()?.workspaces.every(({ id }) => id !== workspaceId) ?? false,
    });
  }

  start(): void {
    const seed = (session: ManagedSession) => {
      if (session.workspace.id !== this.#workspaceId) return;
      this.hookSystem.setInitialSessionMetadata(session.id, snapshotOf(session));
    };
    this.#registry.all().forEach(seed);
    this.#stopObserving = this.#registry.observe({
      onAdded: seed,
      onRemoved: (sessionId) => this.hookSystem.removeSessionMetadata(sessionId),
    });
    try {
      releaseTakenMessages(this.#workspaceId);
    } catch (error) {
      log.error(`The agents' messages of workspace ${this.#workspaceId} cannot be read:`, error);
    }
    this.hookSystem.startScheduler();
    this.#heartbeats.start();
    log.info(
      `Initialized HeartbeatController for workspace ${this.#workspaceId} (${this.#heartbeats.activeCount} agents)`,
    );
  }

  /** Stops all automation. Resolves when the hooks' commands have ended and their log is written. */
  dispose(): Promise<void> {
    this.#stopObserving?.();
    this.#heartbeats.stop();
    this.#runs.dispose();
    return this.hookSystem.dispose();
  }

  /** Runs the hooks for what has changed in a session. Call this when the session is idle and saved. */
  noticeChanges(session: ManagedSession): void {
    void this.hookSystem.updateSessionMetadata(session.id, snapshotOf(session));
  }

  reloadHooks(): void {
    const { success, hookCount, errors } = this.hookSystem.reloadConfig();
    if (success) log.info(`Reloaded ${hookCount} hooks for workspace ${this.#workspaceId}`);
    if (errors.length > 0) log.error(`Faulty hooks in workspace ${this.#workspaceId}:`, errors);
  }

  reloadHeartbeats(): void {
    this.#heartbeats.reload();
  }
}

/** Runs the hooks for the changes that this process saves. The watcher reports the changes by others. */
export function runHooksAfterSaves(registry: SessionRegistry, automationOf: AutomationOf): void {
  sessionPersistenceQueue.onSaved = ({ id, workspaceRootPath }) => {
    const session = registry.get(id);
    if (session?.workspace.rootPath !== workspaceRootPath || session.turn) return;
    automationOf(session.workspace.id)?.noticeChanges(session);
  };
}

function snapshotOf(session: ManagedSession): HookSystemMetadataSnapshot {
  const { name, permissionMode, labels, isFlagged, sessionStatus } = session;
  return { sessionName: name, permissionMode, labels, isFlagged, sessionStatus };
}
