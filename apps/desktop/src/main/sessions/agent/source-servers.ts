import type { AgentBackend } from '@zorva-agent/shared/agent';
import { refreshOAuthTokensIfNeeded } from '@zorva-agent/shared/auth';
import { buildServersFromSources } from '@zorva-agent/shared/source-servers';
import { getSourcesBySlugs, isSourceUsable, loadAllSources } from '@zorva-agent/shared/sources';
import { createLogger } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { changeSession } from '../storage/session-changes.ts';

const log = createLogger('session');

/**
 * Gives an agent the sources of its session as they are now, with their tools. Every turn begins with this: a source that
 * was edited, switched or signed in to needs nothing else.
 */
export async function connectSources(
  agent: AgentBackend,
  workspaceRoot: string,
  enabledSlugs: string[] = [],
): Promise<void> {
  await refreshOAuthTokensIfNeeded(getSourcesBySlugs(workspaceRoot, enabledSlugs));
  const sources = loadAllSources(workspaceRoot); // after the refresh, which notes an expired sign-in in the source's file
  const usable = sources.filter((source) => enabledSlugs.includes(source.config.slug) && isSourceUsable(source));
  const { mcpServers, apiServers } = await buildServersFromSources(usable);
  const usableSlugs = usable.map(({ config }) => config.slug);
  agent.setAllSources(sources);
  agent.setSourceServers(mcpServers, apiServers, usableSlugs);
}

/** For the session's next turn. One that is running keeps the tools that it began with. */
export async function setSessionSources(session: ManagedSession, enabledSourceSlugs: string[]): Promise<void> {
  await changeSession(session, { type: 'sources_changed', enabledSourceSlugs });
}

export async function enableSource(session: ManagedSession, slug: string): Promise<void> {
  const { enabledSourceSlugs = [] } = session;
  if (!enabledSourceSlugs.includes(slug)) await setSessionSources(session, [...enabledSourceSlugs, slug]);
}

/** The model has called a tool of a source that is not connected. Returns whether the next turn has its tools. */
export async function activateSource(session: ManagedSession, agent: AgentBackend, slug: string): Promise<boolean> {
  await connectSources(agent, session.workspace.rootPath, [...(session.enabledSourceSlugs ?? []), slug]);
  const isConnected = agent.isSourceServerActive(slug);
  log.info(
    `The agent of session ${session.id} asked for the source ${slug}: ${isConnected ? 'enabled' : 'not usable'}`,
  );
  if (isConnected) await enableSource(session, slug);
  return isConnected;
}
