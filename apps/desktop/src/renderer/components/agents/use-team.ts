import type { AgentDefinition } from '@zorva-agent/core';
import { atom, useAtomValue } from 'jotai';
import { useMemo } from 'react';
import { createResource, useResource } from '@/atoms/resource.ts';
import { agentsAtom, whenAgentsChange } from '@/atoms/workspace-data.ts';
import { getAgentTeam, type AgentTeam, type AgentTeamEdge } from '@/lib/agent-teams.ts';
import { relate, type Relationship } from './team-analysis.ts';

export interface Member {
  /** The id of the member's node in the team's graph. */
  id: string;
  slug: string;
  name: string;
  role: string;
  /** The workspace does not have this agent any more. */
  isMissing: boolean;
  definition?: AgentDefinition;
}

export interface Handoff extends AgentTeamEdge, Relationship {
  fromName: string;
  toName: string;
}

/** Returns a team with the agents of its members. `team` is undefined while it loads, and null if it does not exist. */
export function useTeam(workspaceId: string, teamId: string) {
  const agents = useAtomValue(agentsAtom);
  const resource = useMemo(() => createTeamResource(workspaceId, teamId), [workspaceId, teamId]);
  const { team, definitions } = useResource(resource).value;

  const members = (team?.nodes ?? []).map(({ id, agentSlug: slug, role }): Member => {
    const summary = agents.find((agent) => agent.slug === slug);
    const definition = summary && definitions.find((agent) => agent.slug === slug);
    return { id, slug, name: summary?.name || slug, role: role || '役割未設定', isMissing: !summary, definition };
  });

  const handoffs = (team?.edges ?? []).map((edge): Handoff => {
    const from = members.find(({ id }) => id === edge.fromNodeId);
    const to = members.find(({ id }) => id === edge.toNodeId);
    const names = { fromName: from?.name ?? '不明', toName: to?.name ?? '不明' };
    return { ...edge, ...names, ...relate(from?.definition, to?.definition) };
  });

  return { team, members, handoffs };
}

/**
 * Creates the resource for a team. It loads again when an agent changes, because a bulk change must start from the
 * current instructions of the members.
 */
function createTeamResource(workspaceId: string, teamId: string) {
  return createResource<{ team?: AgentTeam | null; definitions: AgentDefinition[] }>({
    name: 'the team',
    keyAtom: atom(workspaceId),
    initial: { definitions: [] },
    load: async () => {
      const team = getAgentTeam(workspaceId, teamId);
      // If an agent cannot be read, its member is still shown, but no changes can be applied to it.
      const readings = team?.nodes.map(({ agentSlug }) => window.appBridge.getAgent(agentSlug).catch(() => null)) ?? [];
      const answers = await Promise.all(readings);
      return { team, definitions: answers.filter((answer) => answer !== null) };
    },
    subscribe: whenAgentsChange,
  });
}
