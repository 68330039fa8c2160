import { toast } from 'sonner';
import { navigationStateAtom, sessionFilterAtom } from '@/atoms/navigation.ts';
import {
  ensureSessionMessagesLoaded,
  getSessionMeta,
  sessionsLoadedAtom,
  windowWorkspaceIdAtom,
} from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { readAddress } from '@/lib/address.ts';
import { reportFailure } from '@/lib/failure.ts';
import { NAVIGATE_EVENT } from '@/lib/navigate.ts';
import {
  type ParsedActionRoute,
  buildSessionsRoute,
  parseRoute,
  parseRouteToNavigationState,
} from '../../../shared/route-parser.ts';
import { type Route, routes } from '../../../shared/routes.ts';
import { DEFAULT_NAVIGATION_STATE, type DeepLinkNavigation, type NavigationState } from '../../../shared/types.ts';
import { handleActionNavigation } from './action-routes.ts';
import { linkAction, type LinkQuestion, questionFor } from './deep-links.ts';
import { replaceEntry } from './history.ts';
import { forgetViews, keepSomethingSelected, lastSettingsSubpage, showView } from './views.ts';

export type ConfirmLink = (question: LinkQuestion) => Promise<boolean>;

/**
 * Routes and links that arrived before the sessions were loaded. They wait, because the page cannot know yet whether a
 * session in a route exists.
 */
const held: (() => unknown)[] = [];

/** The view that was requested last. */
let requested: NavigationState | undefined;

/** Starts to react to routes, links and clicked notifications. Returns a function that stops this. */
export function startNavigation(confirmLink: ConfirmLink): () => void {
  const { appBridge } = window;
  const hear = ({ detail }: WindowEventMap[typeof NAVIGATE_EVENT]) => detail?.route && void followRoute(detail.route);
  window.addEventListener(NAVIGATE_EVENT, hear);
  restoreView();
  const endings = [
    () => window.removeEventListener(NAVIGATE_EVENT, hear),
    store.sub(windowWorkspaceIdAtom, forgetViews),
    store.sub(sessionsLoadedAtom, restoreView),
    keepSomethingSelected(),
    appBridge.onDeepLinkNavigate((link) => whenLoaded(() => followLink(link, confirmLink))),
    appBridge.onNotificationNavigate(({ sessionId }) => void followRoute(routes.view.allSessions(sessionId))),
  ];
  return () => endings.forEach((end) => end());
}

/** Shows a view, or runs an action and waits until it has ended. Never rejects. */
export async function followRoute(route: Route): Promise<void> {
  if (!store.get(sessionsLoadedAtom)) return void held.push(() => followRoute(route));
  const parsed = parseRoute(route === routes.view.settings() ? routes.view.settings(lastSettingsSubpage()) : route);
  if (!parsed) console.warn('[Navigation] Invalid route:', route);
  else if (parsed.type === 'view') await showWhenKnown(parsed.state);
  else await runAction(parsed);
}

/** Opens the session and keeps the current list. */
export function navigateToSession(sessionId: string): void {
  void followRoute(buildSessionsRoute(store.get(sessionFilterAtom), sessionId));
}

/** Opens the source, or the list of sources, and keeps the current type filter. */
export function navigateToSource(sourceSlug?: string): void {
  const state = store.get(navigationStateAtom);
  const type = state.navigator === 'sources' ? state.filter?.sourceType : undefined;
  void followRoute(routes.view.sources({ type, sourceSlug }));
}

/**
 * Shows a view immediately, unless the page does not have its session yet, because an agent, a hook or another window
 * has just created it. In this case, loads the session first.
 */
async function showWhenKnown(state: NavigationState): Promise<void> {
  requested = state;
  const sessionId = state.navigator === 'sessions' ? state.details?.sessionId : undefined;
  if (sessionId && !getSessionMeta(sessionId)) {
    await ensureSessionMessagesLoaded(sessionId).catch((error: unknown) =>
      console.error(`Failed to load session ${sessionId}:`, error),
    );
    if (requested !== state) return;
  }
  showView(state);
}

function whenLoaded(run: () => unknown): void {
  if (store.get(sessionsLoadedAtom)) run();
  else held.push(run);
}

/**
 * Shows the view that the window's address names, for example after a reload. Ignores an address with an action,
 * because every reload would run the action again.
 */
function restoreView(): void {
  if (!store.get(sessionsLoadedAtom)) return;
  const sessionId = readAddress('sessionId');
  const route = sessionId && getSessionMeta(sessionId) ? routes.view.allSessions(sessionId) : readAddress('route');
  showView(parseRouteToNavigationState(route ?? '', readAddress('sidebar')) ?? DEFAULT_NAVIGATION_STATE, replaceEntry);
  for (const run of held.splice(0)) run();
}

async function followLink(link: DeepLinkNavigation, confirmLink: ConfirmLink): Promise<void> {
  const parsed = link.view ? parseRoute(link.view) : linkAction(link);
  if (parsed?.type === 'action') {
    const question = questionFor(parsed);
    if (!question || (await confirmLink(question))) await runAction(parsed);
  } else if (link.view) {
    if (parsed) await followRoute(link.view);
    else toast.error('Invalid link', { description: 'The content may have been moved or deleted.' });
  }
}

async function runAction(action: ParsedActionRoute): Promise<void> {
  try {
    await handleActionNavigation(action);
  } catch (error) {
    reportFailure('操作を実行できませんでした', error);
  }
}
