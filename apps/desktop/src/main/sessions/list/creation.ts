import type { Workspace } from '@zorva-agent/core';
import { resolveSessionConnection } from '@zorva-agent/shared/agent';
import { getDefaultThinkingLevel, getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import { loadConfigDefaults } from '@zorva-agent/shared/defaults';
import * as storage from '@zorva-agent/shared/sessions';
import { loadWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import type { CreateSessionOptions } from '../../../shared/session.ts';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import { fitModel } from '../session/fitting-model.ts';
import { createManagedSession, type ManagedSession } from '../session/managed-session.ts';
import type { SessionRegistry } from '../session/session-registry.ts';
import { deleteSession } from './deletion.ts';

/** Creates a session. `workspaceId` may also be the workspace's name. The caller has to tell the windows. */
export async function createSession(
  registry: SessionRegistry,
  workspaceId: string,
  options: CreateSessionOptions = {},
): Promise<ManagedSession> {
  return addSession(registry, findWorkspace(workspaceId), options);
}

/** Creates a session below another one. Fields that the options leave out are copied from the parent. */
export async function createSubSession(
  registry: SessionRegistry,
  workspaceId: string,
  parentSessionId: string,
  options: CreateSessionOptions = {},
): Promise<ManagedSession> {
  const workspace = findWorkspace(workspaceId);
  const parent = registry.get(parentSessionId);
  if (parent?.workspace.id !== workspace.id) throw new Error(`Parent session not found: ${parentSessionId}`);
  if (parent.parentSessionId) throw new Error('Cannot create sub-session of a sub-session (max 1 level)');
  await ensureMessagesLoaded(parent); // This also loads the parent's sources.
  const { permissionMode, enabledSourceSlugs, model, llmConnection, workingDirectory = 'none' } = parent;
  const inherited = { permissionMode, enabledSourceSlugs, model, llmConnection, workingDirectory };
  const session = await addSession(registry, workspace, { ...inherited, ...options }, parentSessionId);
  if (parent.isDeleted) {
    // The parent was deleted while this session was being created. That did not delete this session, so it is deleted
    // here.
    await deleteSession(registry, session);
    throw new Error(`Parent session not found: ${parentSessionId}`);
  }
  session.tell({ type: 'session_created', parentSessionId });
  return session;
}

function findWorkspace(nameOrId: string): Workspace {
  const workspace = getWorkspaceByNameOrId(nameOrId);
  if (!workspace) throw new Error(`Workspace ${nameOrId} not found`);
  // The workspace's folder may be on a drive that is not connected. A session that is created now would be hidden as
  // soon as the drive is connected again.
  if (workspace.isMissing) throw new Error(`ワークスペースのフォルダ ${workspace.rootPath} が見つかりません。`);
  return workspace;
}

async function addSession(
  registry: SessionRegistry,
  workspace: Workspace,
  options: CreateSessionOptions,
  parentSessionId?: string,
): Promise<ManagedSession> {
  const builtIn = loadConfigDefaults().workspaceDefaults;
  const defaults = loadWorkspaceConfig(workspace.rootPath)?.defaults ?? {};
  const { name, hidden, sessionStatus, labels, isFlagged, llmConnection, systemPromptPreset, agentSlug } = options;
  const connection = resolveSessionConnection(llmConnection, defaults.defaultLlmConnection);
  const fields = {
    name,
    hidden,
    sessionStatus,
    labels,
    isFlagged,
    llmConnection,
    parentSessionId,
    agentSlug,
    permissionMode: options.permissionMode ?? defaults.permissionMode ?? builtIn.permissionMode,
    thinkingLevel: defaults.thinkingLevel ?? getDefaultThinkingLevel(),
    enabledSourceSlugs: options.enabledSourceSlugs ?? defaults.enabledSourceSlugs,
    workingDirectory: chooseFolder(options.workingDirectory, defaults.workingDirectory),
    model: fitModel(options.model ?? defaults.model, connection),
  };
  const stored = await storage.createSession(workspace.rootPath, fields, chooseId(registry, workspace));
  const session = Object.assign(createManagedSession(workspace, stored, registry.sendToWorkspace), {
    messagesLoaded: true,
    systemPromptPreset,
  });
  registry.add(session);
  return session;
}

/**
 * The id must be unique in all workspaces, because sessions are looked up by id alone. It is also the folder's name.
 */
function chooseId(registry: SessionRegistry, { rootPath }: Workspace): string {
  const known = registry.all().map(({ id }) => id);
  return storage.generateUniqueSessionId([...known, ...storage.getExistingSessionIds(rootPath)]);
}

function chooseFolder(chosen = 'user_default', defaultFolder?: string): string | undefined {
  if (chosen === 'none') return undefined;
  return (chosen === 'user_default' ? defaultFolder : chosen) || undefined;
}
