import type { Workspace } from '@zorva-agent/core';
import { resolveSessionConnection } from '@zorva-agent/shared/agent';
import { getLlmConnection } from '@zorva-agent/shared/config';
import { loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { changeSession } from '../storage/session-changes.ts';

// Settings of one session. Every change is sent to the windows of its workspace.

/**
 * Throws when the connection does not exist, or when the conversation has begun, because its connection is then fixed.
 */
export async function setSessionConnection(session: ManagedSession, connectionSlug: string): Promise<void> {
  await ensureMessagesLoaded(session);
  if (session.messages.length > 0) throw new Error('Cannot change connection after session has started');
  if (!getLlmConnection(connectionSlug)) throw new Error(`LLM connection "${connectionSlug}" not found`);
  await changeSession(session, { type: 'connection_changed', connectionSlug });
}

export async function updateWorkingDirectory(session: ManagedSession, workingDirectory: string): Promise<void> {
  await ensureMessagesLoaded(session);
  session.agent?.updateWorkingDirectory(workingDirectory);
  await changeSession(session, { type: 'working_directory_changed', workingDirectory });
}

/**
 * If `model` is null, the session uses the default model. The connection is changed only if the conversation has not
 * begun.
 */
export async function updateSessionModel(
  session: ManagedSession,
  model: string | null,
  connectionSlug?: string,
): Promise<void> {
  const llmConnection = session.connectionLocked ? session.llmConnection : (connectionSlug ?? session.llmConnection);
  const effectiveModel = model ?? getDefaultModel(session.workspace, llmConnection);
  if (effectiveModel) session.agent?.setModel(effectiveModel);
  await changeSession(session, { type: 'session_model_changed', model }, { llmConnection });
}

function getDefaultModel({ rootPath }: Workspace, llmConnection?: string): string | null | undefined {
  const defaults = loadWorkspaceConfig(rootPath)?.defaults;
  return defaults?.model ?? resolveSessionConnection(llmConnection, defaults?.defaultLlmConnection)?.defaultModel;
}
