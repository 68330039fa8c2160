import { useAtomValue } from 'jotai';
import { ArrowLeft, CircleAlert } from 'lucide-react';
import { workspaceData } from '@/atoms/workspace-data.ts';
import { PageBody, Section } from '@/components/agents/parts.tsx';
import { TeamBulkEdit } from '@/components/agents/team-bulk-edit.tsx';
import { TeamFlowDiagram } from '@/components/agents/team-flow-diagram.tsx';
import {
  Figure,
  HandoffList,
  MemberList,
  MissingMembers,
  RelationshipList,
  RelationshipSummary,
} from '@/components/agents/team-overview.tsx';
import { useTeam } from '@/components/agents/use-team.ts';
import { Button } from '@/components/ui/button.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { PanelNote } from '@/components/ui/panel.tsx';
import { navigate, routes } from '@/lib/navigate.ts';

const showDashboard = () => navigate(routes.view.agents());

export function AgentTeamDetailPage({ teamId, workspaceId }: { teamId: string; workspaceId: string }) {
  const areAgentsLoaded = useAtomValue(workspaceData.agents.isLoadedAtom);
  const { team, members, handoffs } = useTeam(workspaceId, teamId);
  if (team === undefined || !areAgentsLoaded) return <PanelNote>チームを読み込み中...</PanelNote>;
  if (team === null) return <TeamNotFound />;
  return (
    <>
      <PanelHeader title={team.name} />
      <PageBody>
        <div className="flex flex-wrap items-end gap-4">
          <div className="flex grow basis-60 flex-col items-start gap-2 px-1">
            <Button variant="link" className="h-auto gap-1 p-0 text-xs text-muted-foreground" onClick={showDashboard}>
              <ArrowLeft className="size-3.5" />
              エージェント一覧
            </Button>
            <p className="text-sm leading-relaxed wrap-anywhere">
              {team.description || '複数エージェントの役割分担とデータ受け渡しを俯瞰するためのチーム定義です。'}
            </p>
          </div>
          <div className="flex gap-2.5">
            <Figure label="参加エージェント">{members.length}名</Figure>
            <Figure label="受け渡し経路">{handoffs.length}本</Figure>
          </div>
        </div>
        <Section
          title="オーケストレーション俯瞰図（MVP）"
          note="現在は静的な設計図です。実行ログ・トレース重ね合わせは次段階で追加できます。"
        >
          <TeamFlowDiagram team={team} members={members} />
        </Section>
        <MissingMembers members={members} />
        <div className="grid gap-x-4 gap-y-7 @xl:grid-cols-2">
          <MemberList members={members} />
          <HandoffList handoffs={handoffs} />
        </div>
        <RelationshipList handoffs={handoffs} />
        <RelationshipSummary handoffs={handoffs} />
        <TeamBulkEdit key={teamId} teamId={teamId} members={members} />
      </PageBody>
    </>
  );
}

function TeamNotFound() {
  return (
    <Empty>
      <EmptyHeader>
        <EmptyMedia variant="icon">
          <CircleAlert />
        </EmptyMedia>
        <EmptyTitle>チームが見つかりません</EmptyTitle>
        <EmptyDescription>
          ローカルのチーム定義が削除されたか、別ワークスペースで作成された可能性があります。
        </EmptyDescription>
      </EmptyHeader>
      <Button variant="outline" size="sm" onClick={showDashboard}>
        エージェント一覧に戻る
      </Button>
    </Empty>
  );
}
