import type { Message } from '@zorva-agent/core';
import type { ManagedSession } from '../session/managed-session.ts';
import { changeSession } from '../storage/session-changes.ts';
import type { SessionRegistry } from '../session/session-registry.ts';

// Whether the user has seen a session's last answer.

/** The session that the user has open, by workspace. With several windows, the one opened last. */
const viewedSessions = new Map<string, string>();

/** Null means that the user looks at no session. One with a running turn counts as read when the turn has ended. */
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

/** Does nothing while a turn is running. */
export async function markSessionRead(session: ManagedSession): Promise<void> {
  if (session.turn) return;
  const lastReadMessageId = getLastAnswer(session.messages)?.id ?? session.lastReadMessageId;
  if (lastReadMessageId === session.lastReadMessageId && !session.hasUnread) return;
  await changeSession(session, { type: 'unread_changed', hasUnread: false }, { lastReadMessageId });
}

export async function markSessionUnread(session: ManagedSession): Promise<void> {
  await changeSession(session, { type: 'unread_changed', hasUnread: true }, { lastReadMessageId: undefined });
}

/** The agent's last message, not counting texts between tool calls. */
export function getLastAnswer(messages: readonly Message[]): Message | undefined {
  return messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
}
