import { resolveSessionConnection } from '@zorva-agent/shared/agent';
import { getLlmConnection } from '@zorva-agent/shared/config';
import { canUpdateSdkCwd } from '@zorva-agent/shared/sessions';
import { loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { ensureMessagesLoaded } from './loading.ts';
import type { ManagedSession } from './managed-session.ts';
import { changeSession } from './session-changes.ts';
import type { SessionRegistry } from './session-registry.ts';

// What the user sets on one session. The windows of its workspace hear of every change.

/** Fails when the connection is unknown, or when the conversation has begun: it stays with the one it began with. */
export async function setSessionConnection(
  registry: SessionRegistry,
  session: ManagedSession,
  connectionSlug: string,
): Promise<void> {
  await ensureMessagesLoaded(session);
  if (session.messages.length > 0) throw new Error('Cannot change connection after session has started');
  if (!getLlmConnection(connectionSlug)) throw new Error(`LLM connection "${connectionSlug}" not found`);
  await changeSession(registry, session, { type: 'connection_changed', connectionSlug });
}

export async function updateWorkingDirectory(
  registry: SessionRegistry,
  session: ManagedSession,
  workingDirectory: string,
): Promise<void> {
  await ensureMessagesLoaded(session);
  const sdkCwd = canUpdateSdkCwd(session) && !session.agent ? workingDirectory : session.sdkCwd;
  session.agent?.updateWorkingDirectory(workingDirectory);
  await changeSession(registry, session, { type: 'working_directory_changed', workingDirectory }, { sdkCwd });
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
  await changeSession(registry, session, { type: 'session_model_changed', model }, { llmConnection });
}

function getDefaultModel({ workspace, llmConnection }: ManagedSession): string | null | undefined {
  const defaults = loadWorkspaceConfig(workspace.rootPath)?.defaults;
  return defaults?.model ?? resolveSessionConnection(llmConnection, defaults?.defaultLlmConnection)?.defaultModel;
}
