/*
 * Chooses the page for the main area from the navigation state. MainContentPanel reads that state
 * and hands it to Page, which switches on the navigator and returns a page, a short note or
 * nothing. An error boundary and a Suspense sit between the two, so a page that throws or is still
 * loading leaves the surrounding panel in place. The boundary's reset key is derived from the same
 * state, so it follows the user's navigation.
 */
import { ErrorBoundary } from '@zorva-agent/ui/ui/error-boundary.tsx';
import { useAtomValue } from 'jotai';
import { lazy, memo, Suspense } from 'react';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { isMultiSelectActiveAtom } from '@/atoms/selection.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { activeWorkspaceAtom } from '@/atoms/workspaces.ts';
import { MultiSelectPanel } from '@/components/session-list/multi-select-panel.tsx';
import { Panel, PanelNote } from '@/components/ui/panel.tsx';
import { reportCrash } from '@/lib/crash-reports.ts';
import { ChatPage } from '@/pages/chat-page.tsx';
import { getNavigationStateKey, type NavigationState } from '../../../shared/navigation.ts';

/**
 * React's lazy expects a module with a default export, but these pages are named exports, so each
 * loader wraps its page in an object with `default`. The module is loaded when the page is first
 * drawn. ChatPage is imported directly and needs no such wait.
 */
const SettingsPage = lazy(async () => ({ default: (await import('@/pages/settings/settings-page.tsx')).SettingsPage }));
const SourceInfoPage = lazy(async () => ({ default: (await import('@/pages/source-info-page.tsx')).SourceInfoPage }));
const SkillInfoPage = lazy(async () => ({ default: (await import('@/pages/skill-info-page.tsx')).SkillInfoPage }));
const AgentDashboard = lazy(async () => ({
  default: (await import('@/pages/agent-dashboard-page.tsx')).AgentDashboard,
}));
const AgentDetailPage = lazy(async () => ({
  default: (await import('@/pages/agent-detail-page.tsx')).AgentDetailPage,
}));
const AgentTeamDetailPage = lazy(async () => ({
  default: (await import('@/pages/agent-team-detail-page.tsx')).AgentTeamDetailPage,
}));

const FAILURE = (
  <PanelNote role="alert" className="text-destructive">
    この内容を表示できませんでした。
  </PanelNote>
);

/**
 * It takes no props, so with memo a new render of the parent does not redraw it. A change of the
 * navigation state does.
 */
export const MainContentPanel = memo(function MainContentPanel() {
  const state = useAtomValue(navigationStateAtom);
  return (
    <Panel>
      <ErrorBoundary
        name="MainContentPanel"
        fallback={FAILURE}
        onFailure={reportCrash}
        resetKey={getNavigationStateKey(state)}
      >
        <Suspense>
          <Page state={state} />
        </Suspense>
      </ErrorBoundary>
    </Panel>
  );
});

function Page({ state }: { state: NavigationState }) {
  // These hooks stand above the switch, although just some cases use their values, because React
  // needs the same hooks in each render.
  const workspaceId = useAtomValue(windowWorkspaceIdAtom) ?? '';
  const isMultiSelectActive = useAtomValue(isMultiSelectActiveAtom);
  const isMissing = useAtomValue(activeWorkspaceAtom)?.isMissing;
  switch (state.navigator) {
    case 'settings':
      return <SettingsPage subpage={state.subpage} />;
    case 'sources':
      if (!state.details) return <PanelNote>ソースが設定されていません</PanelNote>;
      return <SourceInfoPage sourceSlug={state.details.sourceSlug} />;
    case 'skills':
      if (!state.details) return <PanelNote>スキルが設定されていません</PanelNote>;
      return <SkillInfoPage skillSlug={state.details.skillSlug} />;
    case 'agents':
      if (!state.details) return <AgentDashboard workspaceId={workspaceId} />;
      // The details of the agents view are either a team or a single agent. The type must be
      // checked first, since it decides whether there is a teamId or an agentSlug to read.
      if (state.details.type === 'team')
        return <AgentTeamDetailPage teamId={state.details.teamId} workspaceId={workspaceId} />;
      return <AgentDetailPage agentSlug={state.details.agentSlug} workspaceId={workspaceId} />;
    case 'sessions':
      // Comes before the details check, so while several sessions are selected, the multi-select
      // panel replaces the chat even if a session is open.
      if (isMultiSelectActive) return <MultiSelectPanel />;
      if (state.details) return <ChatPage sessionId={state.details.sessionId} />;
      if (isMissing) return null; // The session list already says that the folder is missing.
      return (
        <PanelNote>{state.filter.kind === 'flagged' ? 'No flagged conversations' : 'No conversations yet'}</PanelNote>
      );
  }
}
