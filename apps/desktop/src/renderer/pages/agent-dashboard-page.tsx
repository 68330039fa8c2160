/*
 * Shows the agents and the agent teams of a workspace in two tabs, with one header button that
 * opens or closes the form of the visible tab. Agents come from a shared atom, while teams are
 * read from local storage into component state. The selected tab and the form flags live in atoms,
 * so the header and the tabs work on the same values.
 */
import { useAtom, useAtomValue } from 'jotai';
import { Bot, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { agentsAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { AgentsTab } from '@/components/agents/agents-tab.tsx';
import { dashboardTabAtom, shownFormsAtom, type DashboardTab } from '@/components/agents/dashboard-state.ts';
import { PageBody } from '@/components/agents/parts.tsx';
import { TeamsTab } from '@/components/agents/teams-tab.tsx';
import { Button } from '@/components/ui/button.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { PanelNote } from '@/components/ui/panel.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '@/components/ui/tabs.tsx';
import { listAgentTeams } from '@/lib/agent-teams.ts';
import { KEYS, onChangeElsewhere } from '@/lib/local-storage.ts';

/** Hides the inactive tab instead of removing it, so that both tabs keep the text in their forms. */
const TAB_CLASSES = 'mt-4 flex flex-col gap-4 rounded-xl data-[state=inactive]:hidden';

/**
 * Waits until the agents are loaded, so that the tab does not show a count of an unfinished list.
 */
export function AgentDashboard({ workspaceId }: { workspaceId: string }) {
  const isLoaded = useAtomValue(workspaceData.agents.isLoadedAtom);
  if (!isLoaded) return <PanelNote>エージェントを読み込み中...</PanelNote>;
  // The key remounts `Dashboard` for another workspace. Its `teams` state is read only on mount,
  // so without the key the previous workspace's teams would stay on screen.
  return <Dashboard key={workspaceId} workspaceId={workspaceId} />;
}

function Dashboard({ workspaceId }: { workspaceId: string }) {
  const agents = useAtomValue(agentsAtom);
  const [teams, setTeams] = useState(() => listAgentTeams(workspaceId));
  // Reads the list again when it is changed elsewhere. Changes made in `TeamsTab` arrive through
  // `onTeamsChange` instead.
  useEffect(
    () => onChangeElsewhere(KEYS.agentTeams, () => setTeams(listAgentTeams(workspaceId)), workspaceId),
    [workspaceId],
  );
  const [tab, setTab] = useAtom(dashboardTabAtom);
  const [shownForms, setShownForms] = useAtom(shownFormsAtom);
  // Builds the two form props for one tab. The header button and the tab's content both get theirs
  // here, so they cannot disagree about whether the form is open.
  const formOf = (owner: DashboardTab) => ({
    isFormShown: shownForms[owner],
    // Replaces only the owner's flag. If the agents form is open and the teams form is toggled,
    // the agents form stays open behind the hidden tab.
    onFormShownChange: (isShown: boolean) => setShownForms((shown) => ({ ...shown, [owner]: isShown })),
  });
  // Belongs to the visible tab, so the header button changes its target when the tab changes.
  const { isFormShown, onFormShownChange } = formOf(tab);

  return (
    <>
      <PanelHeader
        title="エージェント"
        badge={<Bot className="order-first size-4 shrink-0 text-muted-foreground" />}
        actions={
          <Button
            variant="outline"
            size="sm"
            className="ml-2"
            aria-expanded={isFormShown}
            onClick={() => onFormShownChange(!isFormShown)}
          >
            <Plus className="size-3.5" />
            {tab === 'agents' ? '新規エージェント' : '新規チーム'}
          </Button>
        }
      />
      <PageBody>
        <Tabs value={tab} onValueChange={(value) => setTab(value === 'teams' ? 'teams' : 'agents')}>
          <TabsList className="scrollbar-hide max-w-full overflow-x-auto">
            <TabsTrigger value="agents">エージェント ({agents.length})</TabsTrigger>
            <TabsTrigger value="teams">エージェントチーム ({teams.length})</TabsTrigger>
          </TabsList>
          <TabsContent value="agents" forceMount className={TAB_CLASSES}>
            <AgentsTab agents={agents} {...formOf('agents')} />
          </TabsContent>
          <TabsContent value="teams" forceMount className={TAB_CLASSES}>
            <TeamsTab
              workspaceId={workspaceId}
              agents={agents}
              teams={teams}
              onTeamsChange={setTeams}
              {...formOf('teams')}
            />
          </TabsContent>
        </Tabs>
      </PageBody>
    </>
  );
}
