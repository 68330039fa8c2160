import type { AgentDefinition } from '@zorva-agent/core';
import { atom, useAtomValue } from 'jotai';
import { useMemo } from 'react';
import { createResource, useResource } from '@/atoms/resource.ts';
import { agentsAtom } from '@/atoms/workspace-data.ts';
import { getAgentTeam, type AgentTeam, type AgentTeamEdge } from '@/lib/agent-teams.ts';
import { relate, type Relationship } from './team-analysis.ts';

export interface Member {
  /** Of its node. */
  id: string;
  slug: string;
  name: string;
  role: string;
  /** The workspace has no such agent any more. */
  isMissing: boolean;
  definition?: AgentDefinition;
}

export interface Handoff extends AgentTeamEdge, Relationship {
  fromName: string;
  toName: string;
}

/** A team with its members' agents. `team` is undefined while it loads, and null when there is none. */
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

/** Loaded again when an agent changes: a change in bulk builds on the members' instructions as they are now. */
function createTeamResource(workspaceId: string, teamId: string) {
  return createResource<{ team?: AgentTeam | null; definitions: AgentDefinition[] }>({
    name: 'the team',
    keyAtom: atom(workspaceId),
    initial: { definitions: [] },
    load: async () => {
      const team = getAgentTeam(workspaceId, teamId);
      // An agent that cannot be read shows as a member to which nothing can be applied.
      const readings = team?.nodes.map(({ agentSlug }) => window.appBridge.getAgent(agentSlug).catch(() => null)) ?? [];
      const answers = await Promise.all(readings);
      return { team, definitions: answers.filter((answer) => answer !== null) };
    },
    subscribe: (reload) => window.appBridge.onAgentsChanged(reload),
  });
}
