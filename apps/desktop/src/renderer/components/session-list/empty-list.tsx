/*
 * Explains why a session list has no rows and offers the step that helps. `NoSessions` checks the
 * possible causes from the most to the least specific and shows the first that applies, ending
 * with an invitation to start a session. `NothingFound` covers a search without results. The two
 * hooks find causes that lie in the filter itself: a view with a faulty expression and a label
 * that no longer exists.
 */
import { findLabelById } from '@zorva-agent/shared/labels';
import { findExpressionFault } from '@zorva-agent/shared/views';
import { useAtom, useAtomValue } from 'jotai';
import { AlertCircle, Archive, Inbox, ListFilter, Tag } from 'lucide-react';
import { shownSessionIdAtom } from '@/atoms/navigation.ts';
import { ANY_ID } from '@/atoms/session-filter.ts';
import { store } from '@/atoms/store.ts';
import { hasChips, NO_FILTERS, viewFiltersAtom } from '@/atoms/view-filters.ts';
import { labelsAtom, viewsAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { Button } from '@/components/ui/button.tsx';
import { EmptyList } from '@/components/ui/empty.tsx';
import { onFirstClick } from '@/lib/first-click.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import type { SessionFilter } from '../../../shared/navigation.ts';
import { MissingWorkspace } from './missing-workspace.tsx';

export function NoSessions({ filter }: { filter: SessionFilter }) {
  const workspace = useAtomValue(activeWorkspaceAtom);
  // All hooks run before the first return, since React needs the same hooks in the same order on
  // each render.
  const brokenView = useBrokenView(filter);
  const isOfDeletedLabel = useIsOfDeletedLabel(filter);
  const [chips, setChips] = useAtom(viewFiltersAtom(filter));
  // Comes first because the other explanations would mislead while the folder itself cannot be
  // found.
  if (workspace?.isMissing) return <MissingWorkspace workspace={workspace} />;
  if (brokenView) {
    return (
      <EmptyList
        icon={<AlertCircle />}
        title="ビューの式に誤りがあります"
        description="修正するまで、このビューには何も表示されません。"
      >
        <code className="text-xs wrap-anywhere [font-variant-ligatures:none] select-text">{brokenView.expression}</code>
        <span className="text-xs wrap-anywhere text-muted-foreground select-text">{brokenView.fault}</span>
      </EmptyList>
    );
  }
  // Tested before the deleted label, the archive and the general case, because active chips alone
  // can empty a list. Clearing them renders again, and one of the later messages appears if the
  // list is still empty.
  if (hasChips(chips)) {
    return (
      <EmptyList
        icon={<ListFilter />}
        title="条件に合うセッションがありません"
        description="この一覧はフィルターで絞り込まれています。"
      >
        <Button variant="outline" size="sm" onClick={() => setChips(NO_FILTERS)}>
          フィルターをクリア
        </Button>
      </EmptyList>
    );
  }
  // The button keeps the currently shown session open while it switches to the full list. `??
  // undefined` turns a null id into an omitted argument.
  if (isOfDeletedLabel) {
    return (
      <EmptyList
        icon={<Tag />}
        title="このラベルはもうありません"
        description="ラベルは削除されました。セッションはほかの一覧に残っています。"
      >
        <Button
          variant="outline"
          size="sm"
          onClick={() => navigate(routes.view.allSessions(store.get(shownSessionIdAtom) ?? undefined))}
        >
          すべてのセッションを表示
        </Button>
      </EmptyList>
    );
  }
  if (filter.kind === 'archived') {
    return (
      <EmptyList
        icon={<Archive />}
        title="アーカイブはまだ空っぽ"
        description="アーカイブしたセッションがここに表示されるよ。セッションを整理して、すっきりさせよう！"
      />
    );
  }
  // The new session gets the status or label of this list where there is one, so that it does not
  // vanish from the list in which it was created.
  return (
    <EmptyList
      icon={<Inbox />}
      title="まだセッションがないよ"
      description="ここにエージェントとの会話が表示されるよ。さっそく始めてみよう！"
    >
      <Button
        variant="outline"
        size="sm"
        onClick={onFirstClick(() => navigate(routes.action.newSession(belongingTo(filter))))}
      >
        新しいセッション
      </Button>
    </EmptyList>
  );
}

export function NothingFound({ onClear }: { onClear: () => void }) {
  return (
    <EmptyList title="見つからなかった..." description="タイトルとメッセージの内容を検索したよ" className="py-12">
      <Button variant="outline" size="sm" onClick={onClear}>
        検索をクリア
      </Button>
    </EmptyList>
  );
}

function useBrokenView(filter: SessionFilter): { expression: string; fault: string } | null {
  const views = useAtomValue(viewsAtom);
  // Undefined for other kinds of filter, and also for a view id that is not in the list. In both
  // cases no fault is reported.
  const view = filter.kind === 'view' ? views.find(({ id }) => id === filter.viewId) : undefined;
  const fault = view ? findExpressionFault(view.expression) : null;
  // Compares with null, so that any string from `findExpressionFault` counts as a fault.
  return view && fault !== null ? { expression: view.expression, fault } : null;
}

function useIsOfDeletedLabel(filter: SessionFilter): boolean {
  const labels = useAtomValue(labelsAtom);
  const isLoaded = useAtomValue(workspaceData.labels.isLoadedAtom);
  // Without `isLoaded`, each label would look deleted until the labels arrive. `ANY_ID` is
  // excluded because it does not name one particular label.
  return isLoaded && filter.kind === 'label' && filter.labelId !== ANY_ID && !findLabelById(labels, filter.labelId);
}

/** Returns the status or the label that a new session needs to appear in this view. */
function belongingTo(filter: SessionFilter): { status?: string; label?: string } {
  if (filter.kind === 'state') return { status: filter.stateId };
  // A view, the archive or the list for `ANY_ID` yields an empty object, so the new session starts
  // without a preset.
  return filter.kind === 'label' && filter.labelId !== ANY_ID ? { label: filter.labelId } : {};
}
