import type { SessionMetadata, Workspace } from '@zorva-agent/core';
import { getLlmConnections } from '@zorva-agent/shared/config';
import { createLogger } from '@zorva-agent/shared/utils';
import { loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import { createManagedSession, type ManagedSession, type SendToWorkspace } from '../session/managed-session.ts';

const log = createLogger('session');

/**
 * Returns a function that turns stored records into sessions. It fills in the default working folder, and drops
 * connections that this computer does not have. The settings are read only once.
 */
export function sessionMaker(
  workspace: Workspace,
  sendToWorkspace: SendToWorkspace,
): (stored: SessionMetadata) => ManagedSession {
  const connections = new Set(getLlmConnections().map(({ slug }) => slug));
  const { workingDirectory } = loadWorkspaceConfig(workspace.rootPath)?.defaults ?? {};
  return (stored) => {
    const session = createManagedSession(workspace, stored, sendToWorkspace);
    session.workingDirectory ??= workingDirectory;
    dropMissingConnection(session, connections);
    return session;
  };
}

function dropMissingConnection(session: ManagedSession, connections: ReadonlySet<string>): void {
  const { id, llmConnection } = session;
  if (!llmConnection || connections.has(llmConnection)) return;
  log.warn(`The connection "${llmConnection}" of session ${id} is gone`);
  Object.assign(session, { llmConnection: undefined, connectionLocked: false });
}
