/*
 * Dispatches a command about one session to the function that carries it out, and passes that
 * function's answer back. A command without a case of its own is turned into an event and applied
 * as a change of the session. If the session does not exist, the answer comes from a second
 * function, which throws, reports failure, or returns an empty answer, depending on the command.
 */
import { clearPendingPlanExecution, getSessionFamily, markCompactionComplete } from '@zorva-agent/shared/sessions';
import type { SessionCommand, SessionCommandAnswer } from '../../shared/session-commands.ts';
import { eventOfCommand } from '../../shared/session-events.ts';
import { startSessionOAuth, type SendMessage } from './agent/sign-in-requests.ts';
import { deleteSessionCascade } from './list/deletion.ts';
import { archiveSessionCascade } from './list/families.ts';
import { setSessionConnection, updateWorkingDirectory } from './list/metadata.ts';
import { markSessionRead, markSessionUnread } from './list/read-state.ts';
import { revokeShare, shareToViewer, updateShare } from './list/sharing.ts';
import { refreshTitle, type CreateHeadlessAgent } from './list/titles.ts';
import type { ManagedSession } from './session/managed-session.ts';
import type { SessionRegistry } from './session/session-registry.ts';
import { changeSession } from './storage/session-changes.ts';
import { setSessionPermissionMode, setSessionThinkingLevel } from './turn/turn-controls.ts';
import { acceptPlan } from './turn/waiting-plan.ts';

/**
 * The commands that work on exactly one session. The excluded commands concern several sessions or the desktop.
 */
export type ManagedCommand = Exclude<
  SessionCommand,
  { type: 'setActiveViewing' | 'updateSiblingOrder' | 'showInFinder' | 'copyPath' }
>;

/** Functions and data that commands need besides the session. */
export interface CommandContext {
  /**
   * Needed by the two cascades, which can reach sessions besides the one given.
   */
  registry: SessionRegistry;
  /**
   * Passed on to the sign-in request and used for nothing else here.
   */
  sendMessage: SendMessage;
  createHeadlessAgent: CreateHeadlessAgent;
}

/**
 * Because this function is async, an error thrown by a called function reaches the caller as a
 * rejected promise, even if that function is synchronous.
 */
export async function applyCommand(
  { registry, sendMessage, createHeadlessAgent }: CommandContext,
  session: ManagedSession,
  command: ManagedCommand,
): Promise<SessionCommandAnswer> {
  // The functions from the shared package take the root path and the session's id instead of the
  // managed session.
  const { rootPath } = session.workspace;
  switch (command.type) {
    case 'setConnection':
      return setSessionConnection(session, command.connectionSlug);
    case 'updateWorkingDirectory':
      return updateWorkingDirectory(session, command.dir);
    case 'markRead':
      return markSessionRead(session);
    case 'markUnread':
      return markSessionUnread(session);
    case 'setPermissionMode':
      return setSessionPermissionMode(session, command.mode);
    case 'setThinkingLevel':
      return setSessionThinkingLevel(session, command.level);
    case 'shareToViewer':
      return shareToViewer(session);
    case 'updateShare':
      return updateShare(session);
    case 'revokeShare':
      return revokeShare(session);
    case 'refreshTitle':
      return refreshTitle(session, createHeadlessAgent);
    case 'startOAuth':
      return startSessionOAuth(session, command.requestId, sendMessage);
    case 'setPendingPlanExecution':
      return acceptPlan(session, command.planPath);
    case 'markCompactionComplete':
      return markCompactionComplete(rootPath, session.id);
    case 'clearPendingPlanExecution':
      return clearPendingPlanExecution(rootPath, session.id);
    case 'getSessionFamily':
      // `getSessionFamily` reads every session of the workspace, so it is called only for a sub-session.
      return session.parentSessionId ? getSessionFamily(rootPath, session.id) : null;
    case 'archiveCascade':
      return archiveSessionCascade(registry, session);
    case 'deleteCascade':
      return deleteSessionCascade(registry, session);
    // Here `command` is narrowed to the types without a case above, for example `setSources`.
    default:
      return changeSession(session, eventOfCommand(command));
  }
}

/**
 * Returns the answer to a command for a session that does not exist. Usually another window has deleted the session.
 */
export function answerWithoutSession(sessionId: string, { type }: ManagedCommand): SessionCommandAnswer {
  // There is no default case, so a command that is not listed, such as `markRead`, gets undefined
  // and the loss of the session goes unreported.
  switch (type) {
    // This command and `setSources` throw instead of returning a failure, so the caller must
    // expect an exception.
    case 'setConnection':
      throw new Error(`Session ${sessionId} not found`);
    case 'setSources':
      throw new Error(`Session not found: ${sessionId}`);
    case 'shareToViewer':
    case 'updateShare':
    case 'revokeShare':
    case 'refreshTitle':
      return { success: false, error: 'Session not found' };
    // The same answer that `applyCommand` gives for a session without a parent.
    case 'getSessionFamily':
      return null;
    // No session was archived or deleted, so the count is zero and not an error.
    case 'archiveCascade':
    case 'deleteCascade':
      return { count: 0 };
  }
}
