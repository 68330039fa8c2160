/*
 * Draws the header and the list that belong to the current navigator. The navigation state drives
 * everything: one atom derives the title from it, another derives a key for the shown list, and
 * the Actions and List components each switch on its navigator. The panel subscribes to the list
 * key, outside of rendering, to close the search when the list changes. Session titles can also
 * depend on the workspace's statuses, labels and views, so they follow a change of those.
 */
import { getLabelDisplayName } from '@zorva-agent/shared/labels';
import { ErrorBoundary } from '@zorva-agent/ui/ui/error-boundary.tsx';
import { atom, useAtomValue, type Getter } from 'jotai';
import { Plus } from 'lucide-react';
import { memo, useEffect } from 'react';
import { isSidebarVisibleAtom } from '@/atoms/layout.ts';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { closeSearch } from '@/atoms/search.ts';
import { ANY_ID } from '@/atoms/session-filter.ts';
import { store } from '@/atoms/store.ts';
import { labelsAtom, statusConfigsAtom, viewsAtom } from '@/atoms/workspace-data.ts';
import { SessionList } from '@/components/session-list/session-list.tsx';
import { HeaderIconButton } from '@/components/ui/header-icon-button.tsx';
import { PanelHeader } from '@/components/ui/panel-header.tsx';
import { reportCrash } from '@/lib/crash-reports.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import { SettingsNavigator } from '@/pages/settings/settings-navigator.tsx';
import { sessionFilterKey, type NavigationState, type SessionFilter } from '../../../shared/navigation.ts';
import { FilterMenu } from './filter-menu/filter-menu.tsx';
import { AgentListPanel } from './lists/agent-list-panel.tsx';
import { IncompleteFiles } from './lists/incomplete-files.tsx';
import { SkillsListPanel } from './lists/skills-list-panel.tsx';
import { SourcesListPanel } from './lists/sources-list-panel.tsx';
import { addSourceKey } from './source-types.ts';
import { WorkspaceEditPopover } from './workspace-edit-popover.tsx';

/**
 * The keys are navigator names, because listTitleAtom looks the title up by them. Sessions have no
 * entry, since their title depends on the filter.
 */
const TITLES = { sources: 'ソース', skills: 'すべてのスキル', agents: 'エージェント', settings: '設定' };
const ALL_SESSIONS = 'すべてのセッション';

const listTitleAtom = atom((get) => {
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' ? sessionsTitle(get, state.filter) : TITLES[state.navigator];
});

/**
 * Changes when the navigator shows another list, and then the search closes. Opening another session of the same list
 * does not change it.
 */
const listKeyAtom = atom((get) => {
  // For sources, the navigator's name is the whole key. Going from one source type to another
  // therefore keeps the key 'sources' and does not close the search.
  const state = get(navigationStateAtom);
  return state.navigator === 'sessions' ? sessionFilterKey(state.filter) : state.navigator;
});

/** The list between the sidebar and the main panel. */
export const NavigatorPanel = memo(function NavigatorPanel() {
  const state = useAtomValue(navigationStateAtom);
  // Also the error boundary's reset key. It differs between flagged and archived sessions, for
  // example, but is the same for two types of sources.
  const title = useAtomValue(listTitleAtom);
  // If the sidebar is hidden, the title is hidden too, because the app menu is in its place.
  const hasSidebar = useAtomValue(isSidebarVisibleAtom);
  // The store calls closeSearch on a change of the key, not when the panel mounts. The effect
  // returns the unsubscribe function that `sub` gives back, so the subscription ends with the
  // panel.
  useEffect(() => store.sub(listKeyAtom, closeSearch), []);
  return (
    <section aria-label={title} className="flex h-full flex-col">
      <PanelHeader
        title={hasSidebar ? title : undefined}
        compensateForStoplight={!hasSidebar}
        actions={<Actions state={state} />}
      />
      <div className="flex min-h-0 flex-1 flex-col">
        <ErrorBoundary name="NavigatorPanel" onFailure={reportCrash} resetKey={title}>
          <IncompleteFiles />
          <List state={state} />
        </ErrorBoundary>
      </div>
    </section>
  );
});

function Actions({ state }: { state: NavigationState }) {
  // A function and not a constant, because the tooltip differs between the navigators. The button
  // has no click handler here: it is passed to the popover as its trigger.
  const plus = (tooltip: string) => <HeaderIconButton icon={<Plus className="size-4" />} tooltip={tooltip} />;
  switch (state.navigator) {
    case 'sessions':
      return <FilterMenu filter={state.filter} />;
    case 'sources':
      // With a type filter, the key is the one for adding a source of that type, the same as in
      // the list's empty state.
      return <WorkspaceEditPopover editKey={addSourceKey(state.filter?.sourceType)} trigger={plus('ソースを追加')} />;
    case 'skills':
      return <WorkspaceEditPopover editKey="add-skill" trigger={plus('スキルを追加')} />;
    // Agents and settings have no action in the header.
    default:
      return null;
  }
}

function List({ state }: { state: NavigationState }) {
  switch (state.navigator) {
    case 'sessions':
      // The key makes React build a new list, with fresh state, when the kind of filter changes,
      // such as from flagged to archived. Going from one label to another keeps the kind 'label',
      // and so the same list instance.
      return <SessionList key={state.filter.kind} />;
    case 'sources':
      return <SourcesListPanel sourceFilter={state.filter} selectedSourceSlug={state.details?.sourceSlug} />;
    case 'skills':
      return <SkillsListPanel selectedSkillSlug={state.details?.skillSlug} />;
    // If a team is open, the details hold no agentSlug, so no agent is marked as selected.
    case 'agents':
      return (
        <AgentListPanel selectedAgentSlug={state.details?.type === 'agent' ? state.details.agentSlug : undefined} />
      );
    case 'settings':
      return (
        <SettingsNavigator
          selectedSubpage={state.subpage}
          onSelectSubpage={(subpage) => navigate(routes.view.settings(subpage))}
        />
      );
  }
}

/**
 * Takes the getter of the calling atom, so that reads made here count as its dependencies. A
 * renamed status then updates the title. Just the atom that the filter's kind needs is read.
 */
function sessionsTitle(get: Getter, filter: SessionFilter): string {
  switch (filter.kind) {
    case 'allSessions':
      return ALL_SESSIONS;
    case 'flagged':
      return 'フラグ付き';
    case 'archived':
      return 'アーカイブ';
    case 'state':
      // If no status has this id, the title falls back to the one for all sessions.
      return get(statusConfigsAtom).find(({ id }) => id === filter.stateId)?.label ?? ALL_SESSIONS;
    case 'label':
      // ANY_ID stands for sessions with whichever label, so there is no single label to look up.
      return filter.labelId === ANY_ID ? 'ラベル' : getLabelDisplayName(get(labelsAtom), filter.labelId);
    case 'view':
      return get(viewsAtom).find(({ id }) => id === filter.viewId)?.name ?? 'ビュー';
  }
}
