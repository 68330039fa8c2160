/*
 * Keeps a list of teams for each workspace. A change reads the list, takes out the team with the
 * same id, adds the new version if there is one, and writes the whole list back. Entries are
 * checked when they are read, so an invalid one is left out and disappears from the storage with
 * the next save.
 */
import { firstFreeName } from '@zorva-agent/shared/utils/slugs';
import * as z from 'zod';
import * as storage from './local-storage.ts';

// A team is a diagram of how agents could work together. The application never runs a team, and stores it only in the
// browser's local storage.

const optionalText = z.string().optional();

/**
 * The types below are derived from this shape. A new required field would make teams that were
 * stored without it invalid, and they would drop out of the list.
 */
const teamShape = z.object({
  id: z.string(),
  name: z.string(),
  description: optionalText,
  nodes: z.array(z.object({ id: z.string(), agentSlug: z.string(), role: optionalText })),
  edges: z.array(
    z.object({
      id: z.string(),
      fromNodeId: z.string(),
      toNodeId: z.string(),
      label: optionalText,
      payload: optionalText,
    }),
  ),
  createdAt: z.number(),
  updatedAt: z.number(),
});

export type AgentTeam = z.infer<typeof teamShape>;
export type AgentTeamNode = AgentTeam['nodes'][number];
export type AgentTeamEdge = AgentTeam['edges'][number];

/** The most recently saved team comes first. */
export function listAgentTeams(workspaceId: string): AgentTeam[] {
  // The list is read as unknown values and each entry is checked on its own. With `teamShape` in
  // the array's shape, one damaged entry would make the whole list invalid.
  return storage
    .get(storage.KEYS.agentTeams, z.array(z.unknown()), [], workspaceId)
    .flatMap((entry) => teamShape.safeParse(entry).data ?? [])
    .toSorted((a, b) => b.updatedAt - a.updatedAt);
}

export function getAgentTeam(workspaceId: string, teamId: string): AgentTeam | null {
  return listAgentTeams(workspaceId).find(({ id }) => id === teamId) ?? null;
}

export function upsertAgentTeam(workspaceId: string, team: AgentTeam): AgentTeam[] {
  // The time is set here, so the `updatedAt` of the given team is ignored. The saved team goes
  // first, which matches the order of `listAgentTeams`.
  return saveAgentTeams(workspaceId, [{ ...team, updatedAt: Date.now() }, ...listOthers(workspaceId, team.id)]);
}

export function deleteAgentTeam(workspaceId: string, teamId: string): AgentTeam[] {
  return saveAgentTeams(workspaceId, listOthers(workspaceId, teamId));
}

/** Creates a team in which each agent passes its result to the next. */
export function createAgentTeamFromSelection(
  workspaceId: string,
  selection: { name: string; description?: string; selectedAgents: { slug: string }[] },
): AgentTeam {
  const { name, description = '', selectedAgents } = selection;
  const now = Date.now();
  const last = selectedAgents.length - 1;
  // The id must be free in this workspace, because `upsertAgentTeam` would otherwise replace the
  // team that has it. With three agents, `last` is 2 and there are two edges, of which the second
  // (`at` 1) carries the final output. With two agents, the only edge is both the first and the
  // last. A single agent gets the role of the start and no edge.
  const team: AgentTeam = {
    id: firstFreeName(toTeamSlug(name) || `team-${now}`, (id) => getAgentTeam(workspaceId, id) !== null),
    name: name.trim(),
    description: description.trim(),
    nodes: selectedAgents.map(({ slug }, at) => ({
      id: `node-${at + 1}`,
      agentSlug: slug,
      role: at === 0 ? '起点' : at === last ? '終点' : '処理',
    })),
    edges: selectedAgents.slice(1).map((_, at) => ({
      id: `edge-${at + 1}`,
      fromNodeId: `node-${at + 1}`,
      toNodeId: `node-${at + 2}`,
      label: at === 0 ? '依頼' : '中間成果物',
      payload: at === last - 1 ? '最終出力' : '要約 / 構造化データ',
    })),
    createdAt: now,
    updatedAt: now,
  };
  upsertAgentTeam(workspaceId, team);
  return team;
}

function saveAgentTeams(workspaceId: string, teams: AgentTeam[]): AgentTeam[] {
  storage.set(storage.KEYS.agentTeams, teams, workspaceId);
  return teams;
}

function listOthers(workspaceId: string, teamId: string): AgentTeam[] {
  return listAgentTeams(workspaceId).filter(({ id }) => id !== teamId);
}

/** Returns a name for use as an id, such as "my-team". Keeps Japanese characters. */
function toTeamSlug(name: string): string {
  // Runs of spaces and hyphens shrink to one hyphen before the ends are trimmed, so removing one
  // hyphen at each end is enough: " --Data  Flow-- " becomes "-data-flow-" and then "data-flow".
  // The result is empty if no character is kept, and the caller then uses the time instead.
  return name
    .toLowerCase()
    .replace(/[^a-z0-9\u3040-\u30ff\u3400-\u9fff\s-]/g, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '');
}
