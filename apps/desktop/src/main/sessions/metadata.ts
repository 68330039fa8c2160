import { resolveSessionConnection } from '@zorva-agent/shared/agent';
import { getLlmConnection } from '@zorva-agent/shared/config';
import { canUpdateSdkCwd } from '@zorva-agent/shared/sessions';
import { loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { ensureMessagesLoaded } from './loading.ts';
import type { ManagedSession } from './managed-session.ts';
import { changeSession } from './session-changes.ts';
import type { SessionRegistry } from './session-registry.ts';

// What the user sets on one session. The windows of its workspace hear of every change.

export async function flagSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  await changeSession(registry, session, { isFlagged: true }, { type: 'session_flagged' });
}

export async function unflagSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  await changeSession(registry, session, { isFlagged: false }, { type: 'session_unflagged' });
}

export async function archiveSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  await changeSession(registry, session, { isArchived: true, archivedAt: Date.now() }, { type: 'session_archived' });
}

export async function unarchiveSession(registry: SessionRegistry, session: ManagedSession): Promise<void> {
  await changeSession(registry, session, { isArchived: false, archivedAt: undefined }, { type: 'session_unarchived' });
}

export async function setSessionStatus(
  registry: SessionRegistry,
  session: ManagedSession,
  sessionStatus: string,
): Promise<void> {
  await changeSession(registry, session, { sessionStatus }, { type: 'session_status_changed', sessionStatus });
}

export async function renameSession(registry: SessionRegistry, session: ManagedSession, name: string): Promise<void> {
  await changeSession(registry, session, { name }, { type: 'title_generated', title: name });
}

/** Fails when the connection is unknown, or when the conversation has begun: it stays with the one it began with. */
export async function setSessionConnection(
  registry: SessionRegistry,
  session: ManagedSession,
  connectionSlug: string,
): Promise<void> {
  await ensureMessagesLoaded(session);
  if (session.messages.length > 0) throw new Error('Cannot change connection after session has started');
  if (!getLlmConnection(connectionSlug)) throw new Error(`LLM connection "${connectionSlug}" not found`);
  await changeSession(
    registry,
    session,
    { llmConnection: connectionSlug },
    { type: 'connection_changed', connectionSlug },
  );
}

export async function updateWorkingDirectory(
  registry: SessionRegistry,
  session: ManagedSession,
  workingDirectory: string,
): Promise<void> {
  await ensureMessagesLoaded(session);
  const sdkCwd = canUpdateSdkCwd(session) && !session.agent ? workingDirectory : session.sdkCwd;
  session.agent?.updateWorkingDirectory(workingDirectory);
  await changeSession(
    registry,
    session,
    { workingDirectory, sdkCwd },
    { type: 'working_directory_changed', workingDirectory },
  );
}

/** Null stands for the default model. The connection changes only as long as the conversation has not begun. */
export async function updateSessionModel(
  registry: SessionRegistry,
  session: ManagedSession,
  model: string | null,
  connectionSlug?: string,
): Promise<void> {
  const llmConnection = session.connectionLocked ? session.llmConnection : (connectionSlug ?? session.llmConnection);
  const effectiveModel = model ?? getDefaultModel({ ...session, llmConnection });
  if (effectiveModel) session.agent?.setModel(effectiveModel);
  await changeSession(
    registry,
    session,
    { model: model ?? undefined, llmConnection },
    { type: 'session_model_changed', model },
  );
}

function getDefaultModel({ workspace, llmConnection }: ManagedSession): string | null | undefined {
  const defaults = loadWorkspaceConfig(workspace.rootPath)?.defaults;
  return defaults?.model ?? resolveSessionConnection(llmConnection, defaults?.defaultLlmConnection)?.defaultModel;
}
