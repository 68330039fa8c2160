import { explainFailure } from '@zorva-agent/core/utils';
import { atom } from 'jotai';
import { reportFailure } from '@/lib/failure.ts';
import { initRendererPerf } from '@/lib/perf.ts';
import { finishTyping, saveAll } from '@/lib/waiting-saves.ts';
import { llmConnectionsAtom, loadLlmConnections, reportCredentialIssue } from './connections.ts';
import { loadDrafts, shareDrafts } from './drafts.ts';
import { hasFocusAtom } from './navigation.ts';
import { unreadCountAtom, updateBadgeCount } from './notifications.ts';
import { pendingPermissionsAtom } from './questions.ts';
import { routeSessionEvent } from './route-session-event.ts';
import { closeSearch } from './search.ts';
import { selection } from './selection.ts';
import { dropUltrathink } from './session-options.ts';
import { initializeSessions, sessionsLoadedAtom, windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';
import { activeWorkspaceAtom, refreshWorkspaces, workspacesAtom } from './workspaces.ts';

export type AppState = 'loading' | 'onboarding' | 'ready';

export const appStateAtom = atom<AppState>('loading');

/** Why the window cannot start yet, for example because the configuration cannot be read. */
export const startErrorAtom = atom<string | null>(null);

const START_RETRY_MS = 1000;

/** Why the sessions cannot be loaded. */
export const sessionsErrorAtom = atom<string | null>(null);

/** Whether the application was started from its source code. */
export const isDebugModeAtom = atom(false);

let newestListRequest = 0;

/** Starts the window. Call this once, before the page is drawn. */
export async function startWindow(): Promise<void> {
  const { appBridge } = window;
  appBridge.onSessionEvent(routeSessionEvent);
  appBridge.onSettingsChanged(() => {
    for (const refresh of [followWorkspaces, updateBadgeCount]) void refresh();
  });
  appBridge.onWindowFocusChange((hasFocus) => store.set(hasFocusAtom, hasFocus));
  appBridge.beforePageEnds(finishTyping);
  shareDrafts();
  window.addEventListener('blur', () => void saveAll());
  store.sub(unreadCountAtom, () => void updateBadgeCount());
  void askForDebugMode();
  const [workspaceId, needs] = await untilAnswered(() =>
    Promise.all([appBridge.getWindowWorkspace(), appBridge.getSetupNeeds()]),
  );
  store.set(windowWorkspaceIdAtom, workspaceId);
  // Keeps the connections loaded, because their icons would otherwise appear later than the sessions.
  store.sub(llmConnectionsAtom, () => {});
  if (!needs.isFullyConfigured) {
    // The onboarding lists the connections that need a new sign-in. If the list is empty, it shows the setup wizard.
    await untilAnswered(loadLlmConnections);
    return store.set(appStateAtom, 'onboarding');
  }
  void reportCredentialIssue();
  await completeOnboarding();
}

/**
 * Loads the workspaces again. If the folder of the window's workspace was missing and is available again, loads its
 * sessions too. If the window's workspace was removed from the list, the window shows another one.
 */
async function followWorkspaces(): Promise<void> {
  const wasMissing = store.get(activeWorkspaceAtom)?.isMissing;
  await refreshWorkspaces();
  const workspaces = store.get(workspacesAtom);
  const other = workspaces.find(({ isMissing }) => !isMissing) ?? workspaces[0];
  if (store.get(appStateAtom) === 'ready' && !store.get(activeWorkspaceAtom) && other) return selectWorkspace(other.id);
  if (wasMissing && !store.get(activeWorkspaceAtom)?.isMissing) await loadSessions();
}

/** Repeats a request until it succeeds. Until it does, the window shows why the last attempt failed. */
async function untilAnswered<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      const answer = await ask();
      store.set(startErrorAtom, null);
      return answer;
    } catch (error) {
      if (store.get(startErrorAtom) === null) console.error('Failed to start the window:', error);
      store.set(startErrorAtom, explainFailure(error));
      await new Promise((resolve) => setTimeout(resolve, START_RETRY_MS));
    }
  }
}

/** Opens the workspace. If that fails, the window stays in the onboarding. */
export async function completeOnboarding(): Promise<void> {
  if (store.get(windowWorkspaceIdAtom)) return enterWorkspace();
  // A window opens without a workspace if no workspace could be read at that time. In this case, the window now uses
  // the first workspace.
  try {
    const [first] = await window.appBridge.getWorkspaces();
    if (first) {
      await window.appBridge.switchWorkspace(first.id);
      store.set(windowWorkspaceIdAtom, first.id);
    }
  } catch (error) {
    return reportFailure('ワークスペースを開けませんでした', error);
  }
  await enterWorkspace();
}

export async function selectWorkspace(workspaceId: string, openInNewWindow = false): Promise<void> {
  if (workspaceId === store.get(windowWorkspaceIdAtom)) return;
  try {
    if (openInNewWindow) return await window.appBridge.openWorkspace(workspaceId);
    await saveAll();
    await window.appBridge.switchWorkspace(workspaceId);
  } catch (error) {
    return reportFailure('ワークスペースを開けませんでした', error);
  }
  store.set(sessionsLoadedAtom, false);
  store.set(windowWorkspaceIdAtom, workspaceId);
  store.set(pendingPermissionsAtom, []);
  initializeSessions([]);
  selection.reset();
  closeSearch();
  dropUltrathink();
  await enterWorkspace();
}

/** Loads the session list. Call this again after a failure. */
export async function loadSessions(): Promise<void> {
  const request = ++newestListRequest;
  store.set(sessionsErrorAtom, null);
  try {
    const sessions = await window.appBridge.getSessions();
    if (request !== newestListRequest) return;
    initializeSessions(sessions);
    store.set(sessionsLoadedAtom, true);
    void updateBadgeCount();
  } catch (error) {
    console.error('Failed to load the sessions:', error);
    if (request === newestListRequest) store.set(sessionsErrorAtom, explainFailure(error));
  }
}

/**
 * Loads the data of the window's workspace. Requests the drafts before the sessions, so that a chat appears together
 * with its draft. Never rejects.
 */
async function enterWorkspace(): Promise<void> {
  store.set(appStateAtom, 'ready');
  await Promise.all([refreshWorkspaces(), loadDrafts(), loadSessions()]);
}

async function askForDebugMode(): Promise<void> {
  const isDebugMode = await window.appBridge.isDebugMode().catch(() => false);
  store.set(isDebugModeAtom, isDebugMode);
  initRendererPerf(isDebugMode);
}
