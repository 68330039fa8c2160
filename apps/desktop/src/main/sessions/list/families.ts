import { changedFields } from '../../../shared/session-events.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { changeStored } from '../storage/session-changes.ts';

// A session may have sub-sessions, which cannot have sub-sessions themselves.

/** Returns the sub-sessions of a session, followed by the session itself. */
export function getFamily(registry: SessionRegistry, session: ManagedSession): ManagedSession[] {
  const isChild = ({ parentSessionId, workspace }: ManagedSession) =>
    parentSessionId === session.id && workspace.id === session.workspace.id;
  return [...registry.all().filter(isChild), session];
}

/** Archives a session with its sub-sessions. Running turns continue. */
export async function archiveSessionCascade(
  registry: SessionRegistry,
  session: ManagedSession,
): Promise<{ count: number }> {
  const family = getFamily(registry, session);
  const event = { type: 'session_archived_cascade', count: family.length } as const;
  const fields = changedFields(event);
  await Promise.all(family.map((member) => changeStored(member, fields)));
  session.tell(event);
  return { count: family.length };
}

/** Stores the order in which the sub-sessions of one parent are listed. */
export async function updateSiblingOrder(
  registry: SessionRegistry,
  orderedSessionIds: readonly string[],
): Promise<void> {
  const [first] = orderedSessionIds;
  const workspace = first === undefined ? undefined : registry.get(first)?.workspace;
  if (!workspace) return;
  const changes = orderedSessionIds.map(async (id, siblingOrder) => {
    const session = registry.get(id);
    if (session?.workspace.id === workspace.id) await changeStored(session, { siblingOrder });
  });
  await Promise.all(changes);
  registry.sendToWorkspace(workspace.id, { type: 'sessions_reordered' });
}
