// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { createAgentTeamFromSelection, listAgentTeams } from './agent-teams.ts';
import * as storage from './local-storage.ts';

/**
 * Each character of `slugs` becomes one agent, so 'cab' selects the agents c, a and b.
 */
const create = (workspaceId: string, name: string, slugs = '') =>
  createAgentTeamFromSelection(workspaceId, { name, selectedAgents: [...slugs].map((slug) => ({ slug })) });

// The rows share a workspace and depend on their order: the second gets "-2" because the first has
// taken "data-flow". In the last row no character is kept, so the id is made from the time.
test.each([
  [' --Data  Flow-- ', /^data-flow$/],
  ['Data Flow', /^data-flow-2$/],
  ['営業　チーム', /^営業-チーム$/],
  ['Team #1!', /^team-1$/],
  ['ＡＢＣ🎉', /^team-\d{13}$/],
])('the id of "%s"', (name, id) => expect(create('names', name).id).toMatch(id));

test('a new team is a chain, and a damaged entry does not affect the others', () => {
  storage.set(storage.KEYS.agentTeams, [{ id: 'torn' }, create('w', 'Old')], 'w');
  const { nodes, edges } = create('w', 'New', 'cab');
  expect(nodes.map(({ agentSlug, role }) => agentSlug + role)).toEqual(['c起点', 'a処理', 'b終点']);
  expect(edges.map((edge) => Object.values(edge).join(' '))).toEqual([
    'edge-1 node-1 node-2 依頼 要約 / 構造化データ',
    'edge-2 node-2 node-3 中間成果物 最終出力',
  ]);
  // Saving 'New' has also removed the damaged entry from the storage.
  expect(listAgentTeams('w').map(({ id }) => id)).toEqual(['new', 'old']);
});
