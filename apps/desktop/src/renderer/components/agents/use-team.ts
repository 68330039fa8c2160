import type { AgentDefinition } from '@zorva-agent/core';
import { useAtomValue } from 'jotai';
import { useEffect, useReducer, useState } from 'react';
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
  const [team, setTeam] = useState<AgentTeam | null>();
  const [definitions, setDefinitions] = useState<AgentDefinition[]>([]);

  // A change in bulk builds on the members' instructions, which another window may have edited.
  const [changeCount, countChange] = useReducer((count: number) => count + 1, 0);
  useEffect(() => window.appBridge.onAgentsChanged(() => countChange()), []);

  useEffect(() => {
    let isCurrent = true;
    const found = getAgentTeam(workspaceId, teamId);
    // One that cannot be read shows as a member to which nothing can be applied.
    const reading = found?.nodes.map(({ agentSlug }) => window.appBridge.getAgent(agentSlug).catch(() => null));
    void Promise.all(reading ?? []).then((answers) => {
      if (!isCurrent) return;
      setTeam(found);
      setDefinitions(answers.filter((answer) => answer !== null));
    });
    return () => {
      isCurrent = false;
    };
  }, [workspaceId, teamId, changeCount]);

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
