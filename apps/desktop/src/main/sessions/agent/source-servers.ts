import type { AgentBackend } from '@zorva-agent/shared/agent';
import { refreshOAuthTokensIfNeeded } from '@zorva-agent/shared/auth';
import { buildServersFromSources } from '@zorva-agent/shared/source-servers';
import { getSourcesBySlugs, isSourceUsable, loadAllSources } from '@zorva-agent/shared/sources';
import { createLogger } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { changeSession } from '../storage/session-changes.ts';

const log = createLogger('session');

/**
 * Gives an agent the current sources of its session, with their tools. This is called at the start of every turn, so a
 * changed source needs no other update.
 */
export async function connectSources(
  agent: AgentBackend,
  workspaceRoot: string,
  enabledSlugs: string[] = [],
): Promise<void> {
  await refreshOAuthTokensIfNeeded(getSourcesBySlugs(workspaceRoot, enabledSlugs));
  // Loads the sources only after their tokens were refreshed. If a source's sign-in has expired, the refresh writes
  // this into the source's file.
  const usable = loadAllSources(workspaceRoot).filter(
    (source) => enabledSlugs.includes(source.config.slug) && isSourceUsable(source),
  );
  const { mcpServers, apiServers } = await buildServersFromSources(usable);
  const usableSlugs = usable.map(({ config }) => config.slug);
  // Loads the sources again. A source whose server refuses the token was marked while the servers were built, and the
  // model tells the user to sign in again.
  agent.setAllSources(loadAllSources(workspaceRoot));
  agent.setSourceServers(mcpServers, apiServers, usableSlugs);
}

/** Sets the sources for the next turn. A running turn keeps its tools. */
export async function setSessionSources(session: ManagedSession, enabledSourceSlugs: string[]): Promise<void> {
  await changeSession(session, { type: 'sources_changed', enabledSourceSlugs });
}

export async function enableSource(session: ManagedSession, slug: string): Promise<void> {
  const { enabledSourceSlugs = [] } = session;
  if (!enabledSourceSlugs.includes(slug)) await setSessionSources(session, [...enabledSourceSlugs, slug]);
}

/** Called when the model uses a tool of a source that is not connected. Returns whether the next turn will have it. */
export async function activateSource(session: ManagedSession, agent: AgentBackend, slug: string): Promise<boolean> {
  await connectSources(agent, session.workspace.rootPath, [...(session.enabledSourceSlugs ?? []), slug]);
  const isConnected = agent.isSourceServerActive(slug);
  log.info(
    `The agent of session ${session.id} asked for the source ${slug}: ${isConnected ? 'enabled' : 'not usable'}`,
  );
  if (isConnected) await enableSource(session, slug);
  return isConnected;
}
