import { Archive, Inbox } from 'lucide-react';
import { ANY_ID } from '@/atoms/session-filter.ts';
import { Button } from '@/components/ui/button.tsx';
import { Empty, EmptyContent, EmptyDescription, EmptyHeader, EmptyMedia, EmptyTitle } from '@/components/ui/empty.tsx';
import { navigate, routes } from '@/lib/navigate.ts';
import type { SessionFilter } from '../../../shared/navigation.ts';

export function EmptyList({ filter }: { filter: SessionFilter }) {
  const isArchive = filter.kind === 'archived';
  return (
    <Empty className="h-full">
      <EmptyHeader>
        <EmptyMedia variant="icon">{isArchive ? <Archive /> : <Inbox />}</EmptyMedia>
        <EmptyTitle>{isArchive ? 'アーカイブはまだ空っぽ' : 'まだセッションがないよ'}</EmptyTitle>
        <EmptyDescription>
          {isArchive
            ? 'アーカイブしたセッションがここに表示されるよ。セッションを整理して、すっきりさせよう！'
            : 'ここにエージェントとの会話が表示されるよ。さっそく始めてみよう！'}
        </EmptyDescription>
      </EmptyHeader>
      {!isArchive && (
        <EmptyContent>
          <Button variant="outline" size="sm" onClick={() => navigate(routes.action.newSession(belongingTo(filter)))}>
            新しいセッション
          </Button>
        </EmptyContent>
      )}
    </Empty>
  );
}

export function NothingFound({ onClear }: { onClear: () => void }) {
  return (
    <Empty className="py-12">
      <EmptyHeader>
        <EmptyTitle>見つからなかった...</EmptyTitle>
        <EmptyDescription>タイトルとメッセージの内容を検索したよ</EmptyDescription>
      </EmptyHeader>
      <EmptyContent>
        <Button variant="outline" size="sm" onClick={onClear}>
          検索をクリア
        </Button>
      </EmptyContent>
    </Empty>
  );
}

/** What a new session needs to be listed in this view. */
function belongingTo(filter: SessionFilter): { status?: string; label?: string } {
  if (filter.kind === 'state') return { status: filter.stateId };
  return filter.kind === 'label' && filter.labelId !== ANY_ID ? { label: filter.labelId } : {};
}
