/*
 * Lists the agents of the workspace, or offers to create one if there are none. The data comes
 * from shared atoms, so the panel updates when they change. A click does not set the selection
 * here: it navigates to the agent's route, and the selected slug comes back as a prop.
 */
import { useAtomValue } from 'jotai';
import { Bot, Clock, Plus, Power, PowerOff } from 'lucide-react';
import { agentsAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { openAgentForm } from '@/components/agents/dashboard-state.ts';
import { Button } from '@/components/ui/button.tsx';
import { EmptyList } from '@/components/ui/empty.tsx';
import { ListRow } from '@/components/ui/list-row.tsx';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';
import { navigate, routes } from '@/lib/navigate.ts';

export function AgentListPanel({ selectedAgentSlug }: { selectedAgentSlug?: string }) {
  const agents = useAtomValue(agentsAtom);
  // An empty array alone could also mean that the agents are not loaded yet. Without this check,
  // the invitation to create an agent could appear briefly at the start. Both hooks run before the
  // first return, so their order is the same at each render.
  if (!useAtomValue(workspaceData.agents.isLoadedAtom)) return null;
  if (agents.length === 0) {
    return (
      <EmptyList
        icon={<Bot />}
        title="エージェントが設定されていません"
        description="エージェントはスケジュールで動作し、相互に通信し、目標を追求する自律型AIワーカーです。"
      >
        <Button size="sm" className="bg-accent text-background hover:bg-accent/90" onClick={openAgentForm}>
          <Plus />
          エージェントを作成
        </Button>
      </EmptyList>
    );
  }
  // The id identifies the row, while selection and navigation use the slug; without a selected
  // slug, no row is marked. An empty icon falls back to the robot, and the clock with its number
  // appears only for at least one schedule, so a count of 0 shows just the slug.
  return (
    <ScrollArea className="min-h-0 flex-1">
      {agents.map(({ id, slug, name, icon, isActive, scheduleCount }) => (
        <ListRow
          key={id}
          avatar={
            <span className="flex size-5 items-center justify-center overflow-hidden rounded-[5px] bg-foreground/5 text-xs">
              {icon || '🤖'}
            </span>
          }
          isFirst
          isSelected={slug === selectedAgentSlug}
          buttonProps={{ onClick: () => navigate(routes.view.agents(slug)) }}
        >
          <span className="flex w-full items-center gap-1.5 leading-5 font-medium">
            <span className="truncate">{name}</span>
            {isActive ? (
              <Power role="img" aria-label="稼働中" className="size-3 shrink-0 text-success" />
            ) : (
              <PowerOff role="img" aria-label="停止中" className="size-3 shrink-0 text-muted-foreground" />
            )}
          </span>
          <span className="flex w-full items-center gap-1 text-xs text-muted-foreground">
            <span className="truncate">{slug}</span>
            {scheduleCount > 0 && (
              <>
                <span className="opacity-50">·</span>
                <Clock role="img" aria-label="スケジュール" className="size-3 shrink-0" />
                {scheduleCount}
              </>
            )}
          </span>
        </ListRow>
      ))}
    </ScrollArea>
  );
}
