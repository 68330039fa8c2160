/*
 * Lists the workspace's agent teams and holds the form for creating one. The form's input lives in
 * useUnsentForm, while the teams, the agents and the form's visibility belong to the parent and
 * change through its callbacks. Creating a team clears the form and opens the new team's page.
 * Deleting one asks first and then hands the remaining list to the parent.
 */
import type { AgentSummary } from '@zorva-agent/core';
import { GitBranch, Network } from 'lucide-react';
import { z } from 'zod';
import { withMember } from '@/atoms/stored.ts';
import { confirm, notify } from '@/components/ui/confirm.tsx';
import { Input } from '@/components/ui/input.tsx';
import { useUnsentForm } from '@/hooks/use-unsent-form.ts';
import { createAgentTeamFromSelection, deleteAgentTeam, type AgentTeam } from '@/lib/agent-teams.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import { CreationForm, DashboardRow, NothingYet, type TabProps } from './dashboard-parts.tsx';
import { CheckRow, Note, Rows, Slug } from './parts.tsx';

/**
 * The parent owns the list of teams. This component never changes the array itself, but passes a
 * new one to onTeamsChange.
 */
interface TeamsTabProps extends TabProps {
  workspaceId: string;
  agents: AgentSummary[];
  teams: AgentTeam[];
  onTeamsChange: (teams: AgentTeam[]) => void;
}

/**
 * The messages about too few agents contain this number as plain text, in create and in the form,
 * so they must be changed together with it.
 */
const MIN_MEMBERS = 2;

const EMPTY_FORM = { name: '', description: '', selectedSlugs: [] };
/**
 * Must describe the same fields as EMPTY_FORM, because both are given to useUnsentForm for the
 * same form.
 */
const formShape = z.object({ name: z.string(), description: z.string(), selectedSlugs: z.array(z.string()) });

export function TeamsTab({ workspaceId, agents, teams, onTeamsChange, isFormShown, onFormShownChange }: TeamsTabProps) {
  const { form, change, clear } = useUnsentForm('team', formShape, EMPTY_FORM);
  const { name, description, selectedSlugs } = form;
  // Turns the chosen slugs into agents in the order of selection, which becomes the order of the
  // flow. A slug whose agent is gone yields an empty array, which flatMap drops: with a, x and b
  // selected and x deleted, the result is a and b.
  const selectedAgents = selectedSlugs.flatMap((slug) => agents.find((agent) => agent.slug === slug) ?? []);
  // Looks at all agents of the workspace, not at the selection. With fewer than two, no valid team
  // is possible, so the form shows a note instead of the checkboxes and its submit button is
  // disabled.
  const hasEnoughAgents = agents.length >= MIN_MEMBERS;

  // The order matters at the end: the team is created from the form's values before they are
  // cleared, and its id is needed for the navigation.
  function create() {
    // A name of nothing but spaces counts as empty, and submitting it does nothing.
    if (!name.trim()) return;
    // Counts the agents found, not the slugs ticked, so two selected slugs of which one no longer
    // exists are refused. The form keeps its input.
    if (selectedAgents.length < MIN_MEMBERS) return void notify('チームには最低2つのエージェントを選択してください');
    const team = createAgentTeamFromSelection(workspaceId, { name, description, selectedAgents });
    clear();
    navigate(routes.view.agentTeam(team.id));
  }

  // Nothing is deleted unless the user confirms. The list that deleteAgentTeam returns replaces
  // the parent's list.
  async function remove(team: AgentTeam) {
    const isConfirmed = await confirm({ title: `チーム「${team.name}」を削除しますか？`, isDestructive: true });
    if (isConfirmed) onTeamsChange(deleteAgentTeam(workspaceId, team.id));
  }

  return (
    <>
      {isFormShown && (
        <CreationForm
          submitLabel="チーム作成"
          isDisabled={!hasEnoughAgents}
          onSubmit={create}
          onCancel={() => onFormShownChange(false)}
        >
          <Input
            autoFocus
            aria-label="チーム名"
            placeholder="チーム名（例: リサーチ→構成→執筆）"
            value={name}
            onChange={({ target }) => change({ name: target.value })}
          />
          <Input
            aria-label="説明"
            placeholder="説明（任意）"
            value={description}
            onChange={({ target }) => change({ description: target.value })}
          />
          <fieldset className="flex min-w-0 flex-col gap-2">
            <legend className="mb-2 text-xs font-medium">参加エージェント（順番がフロー順になります）</legend>
            {hasEnoughAgents ? (
              <Rows className="max-h-56 overflow-y-auto rounded-lg">
                {agents.map(({ slug, name }) => (
                  <CheckRow
                    key={slug}
                    checked={selectedSlugs.includes(slug)}
                    onChange={({ target }) =>
                      change({ selectedSlugs: withMember(selectedSlugs, slug, target.checked) })
                    }
                  >
                    <span className="flex min-w-0 flex-col">
                      <span className="truncate">{name}</span>
                      <Slug>{slug}</Slug>
                    </span>
                  </CheckRow>
                ))}
              </Rows>
            ) : (
              <Note>チーム作成には最低2つのエージェントが必要です。</Note>
            )}
            {selectedAgents.length > 0 && (
              <Note>選択順（仮フロー）: {selectedAgents.map(({ slug }) => slug).join(' → ')}</Note>
            )}
          </fieldset>
        </CreationForm>
      )}
      {teams.length === 0 ? (
        <NothingYet
          icon={<Network />}
          title="エージェントチームはまだありません"
          description="まずは複数エージェントを束ねて、データ受け渡しの流れを設計図として可視化できます。"
          createLabel="最初のチームを作成"
          onCreate={() => onFormShownChange(true)}
        />
      ) : (
        <Rows>
          {teams.map((team) => (
            <DashboardRow
              key={team.id}
              icon={<GitBranch className="size-4 text-muted-foreground" />}
              name={team.name}
              lines={[
                `${team.id} · エージェント ${team.nodes.length}名 · フロー ${team.edges.length}本`,
                team.description,
              ]}
              onOpen={() => navigate(routes.view.agentTeam(team.id))}
              onDelete={() => void remove(team)}
            />
          ))}
        </Rows>
      )}
    </>
  );
}
