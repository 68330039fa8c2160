import { setImmediate as eventLoop } from 'node:timers/promises';
import type { StoredAttachment } from '@zorva-agent/core';
import type { SentAttachment } from '@zorva-agent/shared/agent';
import { getPendingPlanExecution, getSessionPath, sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { createLogger } from '@zorva-agent/shared/utils';
import { isValidWorkspace } from '@zorva-agent/shared/workspaces';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { CredentialResponse, Outcome } from '../../shared/records.ts';
import type { SessionCommandAnswer } from '../../shared/session-commands.ts';
import type { PermissionRequest } from '../../shared/session-events.ts';
import type { CreateSessionOptions, Session } from '../../shared/session.ts';
import { SessionAgents } from './agent/agents.ts';
import { Preparation } from './agent/preparation.ts';
import { handleCredentialInput } from './agent/sign-in-requests.ts';
import { Automation } from './automation/automation.ts';
import { answerWithoutSession, applyCommand, type CommandContext, type ManagedCommand } from './commands.ts';
import { ConfigReactions, type SendToWindows } from './config-reactions.ts';
import { killShell } from './conversation/background-calls.ts';
import { getSession, getSessions, loadSessionsFromDisk } from './conversation/loading.ts';
import { getTaskOutput } from './conversation/task-output.ts';
import { endSessions, startSessions } from './lifecycle.ts';
import { createSession, createSubSession } from './list/creation.ts';
import { deleteSession, forgetDeletedSession } from './list/deletion.ts';
import { updateSiblingOrder } from './list/families.ts';
import { updateSessionModel } from './list/metadata.ts';
import { setActiveViewingSession } from './list/read-state.ts';
import type { ManagedSession } from './session/managed-session.ts';
import type { MessageOptions } from './session/running-turn.ts';
import { SessionRegistry } from './session/session-registry.ts';
import { drafts } from './storage/drafts.ts';
import { updateMessageContent } from './storage/session-changes.ts';
import { respondToPermission } from './turn/turn-controls.ts';
import { SessionTurns, type PowerManager } from './turn/turns.ts';

const log = createLogger('session');

/**
 * The sessions of all workspaces, as windows and automations use them. A window may call a method for a session that
 * was just deleted. The method then does nothing, or throws if the window would otherwise believe that the call has
 * succeeded.
 */
export class SessionManager {
  readonly drafts = drafts;
  readonly #registry: SessionRegistry;
  readonly #turns: SessionTurns;
  readonly #preparation: Preparation;
  readonly #reactions: ConfigReactions;
  /** The running automations, by workspace id. */
  readonly #automations = new Map<string, Automation>();
  readonly #automationOf = (workspaceId: string) => this.#automations.get(workspaceId);
  readonly #context: CommandContext;
  #isReady?: Promise<void>;

  /**
   * `onNews` is called when a session has finished its work or asks for a permission, after the windows were told. Open
   * questions are repeated for each new window.
   */
  constructor(
    sendToWindows: SendToWindows,
    power?: PowerManager,
    onNews?: (session: ManagedSession, question?: PermissionRequest) => void,
  ) {
    this.#registry = new SessionRegistry((workspaceId, event) => {
      sendToWindows(workspaceId, IPC_CHANNELS.SESSION_EVENT, event);
      if (event.type !== 'complete' && event.type !== 'permission_request') return;
      const session = this.#registry.get(event.sessionId);
      if (!session) return;
      onNews?.(session, event.type === 'complete' ? undefined : event.request);
      if (event.type === 'complete') this.#preparation.noteTurnEnd(session);
    });
    const agents = new SessionAgents(
      (workspaceId) => this.#automationOf(workspaceId)?.hookSystem,
      () => this.#registry.all(),
    );
    this.#turns = new SessionTurns(agents, power);
    this.#preparation = new Preparation(agents);
    this.#reactions = new ConfigReactions(this.#registry, sendToWindows, this.#automationOf, (session) =>
      this.#preparation.isTypedIn(session),
    );
    this.#context = {
      registry: this.#registry,
      sendMessage: ({ id }, text, options) => this.sendMessage(id, text, undefined, undefined, options),
      createHeadlessAgent: (session) => agents.createHeadlessAgent(session),
    };
  }

  /**
   * Loads the sessions. They can be listed at once, but messages are sent only when the promise has resolved. Further
   * calls return the same promise.
   */
  initialize(): Promise<void> {
    this.#isReady ??= startSessions(this.#registry, this.#automationOf).catch((error: unknown) => {
      log.error('Not all of the stored configuration could be brought up to date:', error);
    });
    return this.#isReady;
  }

  /** Saves all sessions and drafts. Resolves to false if something cannot be saved. */
  async save(): Promise<boolean> {
    const areSaved = await Promise.all([sessionPersistenceQueue.tryAll(), this.drafts.save()]);
    return areSaved.every(Boolean);
  }

  /** Called when the application ends. Resolves when every session has been saved. */
  async cleanup(): Promise<void> {
    this.#preparation.end();
    this.#reactions.dispose();
    const disposals = [...this.#automations.values()].map((automation) => automation.dispose());
    this.#automations.clear();
    await Promise.all([endSessions(this.#registry), this.drafts.save(), ...disposals]);
  }

  /**
   * Runs a change that replaces the list of workspaces. Before the change, all turns are ended and all sessions saved.
   * After the change, the sessions of the new workspaces are loaded. Each new workspace is watched as soon as a window
   * shows it.
   */
  async startOver(change: () => Promise<void>): Promise<void> {
    // Drops all waiting messages, because they could otherwise be sent later from another account.
    for (const session of this.#registry.all()) this.#turns.cancelProcessing(session);
    await this.cleanup();
    for (const { id } of this.#registry.all()) this.#registry.remove(id);
    try {
      await change();
    } finally {
      loadSessionsFromDisk(this.#registry);
    }
  }

  /**
   * Starts the watcher and the automation of a workspace, unless they are already running. Call this again when the
   * workspace's folder was missing and may be back.
   */
  setupConfigWatcher(workspaceRootPath: string, workspaceId: string): void {
    this.#reactions.setupConfigWatcher(workspaceRootPath, workspaceId);
    if (this.#automations.has(workspaceId) || !isValidWorkspace(workspaceRootPath)) return;
    const workspace = { id: workspaceId, rootPath: workspaceRootPath };
    const automation = new Automation(this.#registry, workspace, this.#context.sendMessage);
    this.#automations.set(workspaceId, automation);
    automation.start();
  }

  /** Ends everything that runs for a workspace that was removed from the list. Its files are kept. */
  async forgetWorkspace(workspaceId: string): Promise<void> {
    const sessions = this.#registry.all().filter(({ workspace }) => workspace.id === workspaceId);
    const automation = this.#automations.get(workspaceId);
    this.#automations.delete(workspaceId);
    await Promise.all([
      ...sessions.map((session) => forgetDeletedSession(this.#registry, session)),
      automation?.dispose(),
    ]);
  }

  /** Call this after a change of the workspace's agents. */
  reloadHeartbeats(workspaceId: string): void {
    this.#automations.get(workspaceId)?.reloadHeartbeats();
  }

  /**
   * Lists the sessions for a window that shows the workspace. The agents then repeat their open questions, because the
   * window marks the sessions that wait for an answer.
   */
  getSessionsForWindow(workspaceId?: string): Session[] {
    setImmediate(() => {
      for (const { workspace, agent } of this.#registry.all())
        if (!workspaceId || workspace.id === workspaceId) agent?.repeatQuestions();
    });
    return this.getSessions(workspaceId);
  }

  /** Returns sessions without their messages: those of one workspace, or all. */
  getSessions(workspaceId?: string): Session[] {
    return getSessions(this.#registry, workspaceId);
  }

  /**
   * Returns a session with its messages. Messages that have been waiting since the application ended are then sent, and
   * the agent repeats its open questions for the new window.
   */
  async getSession(sessionId: string): Promise<Session | null> {
    const page = await getSession(this.#registry, sessionId);
    setImmediate(() => this.#registry.get(sessionId)?.agent?.repeatQuestions());
    void this.#continue(sessionId);
    return page;
  }

  getSessionPath(sessionId: string): string | null {
    const session = this.#registry.get(sessionId);
    return session ? getSessionPath(session.workspace.rootPath, sessionId) : null;
  }

  async createSession(workspaceId: string, options?: CreateSessionOptions): Promise<Session> {
    return this.#show(await createSession(this.#registry, workspaceId, options));
  }

  async createSubSession(
    workspaceId: string,
    parentSessionId: string,
    options?: CreateSessionOptions,
  ): Promise<Session> {
    return this.#show(await createSubSession(this.#registry, workspaceId, parentSessionId, options));
  }

  async deleteSession(sessionId: string): Promise<void> {
    const session = this.#registry.get(sessionId);
    if (session) await deleteSession(this.#registry, session);
    else log.warn(`Cannot delete session ${sessionId}: there is none`);
  }

  /**
   * Resolves when the agent has answered, or at once if the message has to wait for another turn. Rejects if the
   * message could not be added to the conversation.
   */
  async sendMessage(
    sessionId: string,
    text: string,
    attachments?: SentAttachment[],
    storedAttachments?: StoredAttachment[],
    options?: MessageOptions,
  ): Promise<void> {
    await this.initialize();
    await this.#turns.sendMessage(this.#registry.require(sessionId), text, attachments, storedAttachments, options);
  }

  /** Saves a draft. Sent texts that are not saved yet stay in it, so that a crash cannot lose them. */
  async setDraft(sessionId: string, text: string): Promise<void> {
    const session = this.#registry.get(sessionId);
    await session?.sentTextStored;
    await this.drafts.setText(sessionId, [...(session?.unstoredTexts ?? []), text].filter(Boolean).join('\n'));
  }

  /** Called repeatedly while the user types a message, and once when the typing ends without one. */
  setTyping(sessionId: string, isTyping: boolean): void {
    const session = this.#registry.get(sessionId);
    if (!session) return;
    if (isTyping) this.#preparation.noteTyping(session);
    else this.#preparation.end(session);
  }

  cancelProcessing(sessionId: string, isSilent?: boolean): void {
    const session = this.#registry.get(sessionId);
    if (session) this.#turns.cancelProcessing(session, isSilent);
  }

  /** Returns false when the session has no agent, and so no open question. */
  respondToPermission(sessionId: string, requestId: string, isAllowed: boolean, isAlways: boolean): boolean {
    const session = this.#registry.get(sessionId);
    return session !== undefined && respondToPermission(session, requestId, isAllowed, isAlways);
  }

  /** Returns false when the request is no longer open. */
  async respondToCredential(sessionId: string, requestId: string, response: CredentialResponse): Promise<boolean> {
    const session = this.#registry.get(sessionId);
    if (!session) return false;
    return handleCredentialInput(session, requestId, response, this.#context.sendMessage);
  }

  killShell(sessionId: string, shellId: string): Outcome {
    const session = this.#registry.get(sessionId);
    if (!session) return { success: false, error: 'Session not found' };
    killShell(session, shellId);
    return { success: true };
  }

  getTaskOutput(taskId: string): string | null {
    return getTaskOutput(this.#registry.all(), taskId);
  }

  /** If `model` is null, the session uses the default model. */
  async updateSessionModel(sessionId: string, model: string | null, connectionSlug?: string): Promise<void> {
    const session = this.#registry.get(sessionId);
    if (session) await updateSessionModel(session, model, connectionSlug);
  }

  updateMessageContent(sessionId: string, messageId: string, content: string): void {
    const session = this.#registry.get(sessionId);
    if (session) updateMessageContent(session, messageId, content);
    else log.warn(`Cannot update message: session ${sessionId} not found`);
  }

  getPendingPlanExecution(sessionId: string) {
    const session = this.#registry.get(sessionId);
    return session ? getPendingPlanExecution(session.workspace.rootPath, sessionId) : null;
  }

  /** If `sessionId` is null, the user looks at none of the workspace's sessions. */
  setActiveViewingSession(sessionId: string | null, workspaceId: string): void {
    setActiveViewingSession(this.#registry, sessionId, workspaceId);
  }

  /** Stores the order in which the sub-sessions of one parent are listed. */
  async updateSiblingOrder(orderedSessionIds: string[]): Promise<void> {
    await updateSiblingOrder(this.#registry, orderedSessionIds);
  }

  async runCommand<Command extends ManagedCommand>(
    sessionId: string,
    command: Command,
  ): Promise<SessionCommandAnswer<Command['type']>>;
  async runCommand(sessionId: string, command: ManagedCommand): Promise<SessionCommandAnswer> {
    const session = this.#registry.get(sessionId);
    if (!session) return answerWithoutSession(sessionId, command);
    const answer = await applyCommand(this.#context, session, command);
    void this.#continue(sessionId);
    return answer;
  }

  async #show({ id }: ManagedSession): Promise<Session> {
    const page = await getSession(this.#registry, id);
    if (!page) throw new Error(`Session ${id} was deleted`);
    return page;
  }

  /** Sends messages that were found waiting when the conversation was loaded. */
  async #continue(sessionId: string): Promise<void> {
    if (!this.#registry.get(sessionId)?.messageQueue.length) return;
    await eventLoop(); // the window must get the conversation before further events
    await this.initialize();
    const session = this.#registry.get(sessionId);
    if (session) this.#turns.processNextQueuedMessage(session);
  }
}
