import { resolveEffectiveConnectionSlug } from '@zorva-agent/shared/config/connection-rules';
import { useAtomValue } from 'jotai';
import { llmConnectionsAtom } from '@/atoms/connections.ts';
import { workspaceDefaultLlmConnectionAtom } from '@/atoms/workspace-data.ts';

/**
 * Returns all connections, and the connection that the session uses. This connection is undefined if it was deleted.
 */
export function useEffectiveConnection(sessionConnection?: string) {
  const connections = useAtomValue(llmConnectionsAtom);
  const workspaceDefault = useAtomValue(workspaceDefaultLlmConnectionAtom);
  const effectiveSlug = resolveEffectiveConnectionSlug(sessionConnection, workspaceDefault, connections);
  return { connections, connection: connections.find(({ slug }) => slug === effectiveSlug) };
}
