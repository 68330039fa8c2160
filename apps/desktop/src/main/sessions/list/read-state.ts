import type { Message } from '@zorva-agent/core';
import type { ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { changeSession } from '../storage/session-changes.ts';

// This module stores whether the user has seen a session's last answer.

/**
 * The session that the user looks at in each workspace, by workspace id. If several windows show the workspace, this is
 * the session that was opened last.
 */
const viewedSessions = new Map<string, string>();

/**
 * Stores which session the user looks at, and marks that session as read. During a turn, the session is marked only
 * when the turn has ended. Null means that the user looks at no session.
 */
export function setActiveViewingSession(
  registry: SessionRegistry,
  sessionId: string | null,
  workspaceId: string,
): void {
  if (!sessionId) {
    viewedSessions.delete(workspaceId);
    return;
  }
  viewedSessions.set(workspaceId, sessionId);
  const session = registry.get(sessionId);
  if (session?.hasUnread) void markSessionRead(session);
}

export function isSessionBeingViewed({ id, workspace }: ManagedSession): boolean {
  return viewedSessions.get(workspace.id) === id;
}

/** Marks the session as read, unless a turn is running, because its answer is not complete yet. */
export async function markSessionRead(session: ManagedSession): Promise<void> {
  if (session.turn) return;
  const lastReadMessageId = getLastAnswer(session.messages)?.id ?? session.lastReadMessageId;
  if (lastReadMessageId === session.lastReadMessageId && !session.hasUnread) return;
  await changeSession(session, { type: 'unread_changed', hasUnread: false }, { lastReadMessageId });
}

export async function markSessionUnread(session: ManagedSession): Promise<void> {
  await changeSession(session, { type: 'unread_changed', hasUnread: true }, { lastReadMessageId: undefined });
}

/** Returns the agent's last message. Texts between tool calls do not count. */
export function getLastAnswer(messages: readonly Message[]): Message | undefined {
  return messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
}
