/*
 * Connects the commands of the whole window to their effects, such as a new chat, the theme, the
 * search, the focus zones and the history. `useWindowActions` registers handlers under action ids,
 * and the menu events from the app bridge run actions by such ids through `execute`. Handlers that
 * concern a session look it up in the store when they run, so they act on the one that is shown at
 * that moment. The zoom keys bypass the registry and have their own listener.
 */
import { nextPermissionMode } from '@zorva-agent/shared/permissions/modes';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { useEffect, useState } from 'react';
import { isModPressed } from '@/actions/hotkeys.ts';
import { useAction, useActionRegistry } from '@/actions/index.ts';
import { shownSessionIdAtom } from '@/atoms/navigation.ts';
import { closeSearch, isSearchActiveAtom } from '@/atoms/search.ts';
import { stopSession } from '@/atoms/session-commands.ts';
import { changeSessionOptions, sessionOptionsAtomFamily } from '@/atoms/session-options.ts';
import { getSessionMeta } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { enabledModesAtom } from '@/atoms/workspace-data.ts';
import { useEscapeInterrupt } from '@/context/escape-interrupt.tsx';
import { useFocusContext } from '@/context/focus.tsx';
import { followRoute } from '@/context/navigation/router.ts';
import { goBack, goForward } from '@/context/navigation/views.ts';
import { useTheme } from '@/context/theme.tsx';
import { navigate, routes } from '@/lib/navigate.ts';
import { hasOpenOverlay } from '@/lib/overlay-detection.ts';

/** Registers the actions that concern the whole window. */
export function useWindowActions(): void {
  const { resolvedMode, setMode } = useTheme();
  const { focusZone, focusNextZone, hasNextZone, isZoneShown, isOnControl } = useFocusContext();
  const { handleEscapePress } = useEscapeInterrupt();
  // An open overlay or a focused control may need the key itself, so the actions that check this
  // are disabled then.
  const isTabFree = () => !hasOpenOverlay() && !isOnControl();

  // The focus moves in an effect, because the chat must be drawn before it can get the focus.
  const [newChats, setNewChats] = useState(0);
  // The count is 0 at the first render, which must not move the focus. A number is used and not a
  // flag, because each new chat has to change the value for the effect to run again.
  useEffect(() => {
    if (newChats > 0) focusZone('chat');
  }, [newChats, focusZone]);

  useAction('app.newChat', async () => {
    closeSearch();
    await followRoute(routes.action.newSession());
    // Raised only after the route has been followed, so that the focus goes to the new chat and
    // not to the one before it.
    setNewChats((count) => count + 1);
  });
  useAction('app.settings', () => navigate(routes.view.settings()));
  useAction('app.keyboardShortcuts', () => navigate(routes.view.settings('shortcuts')));
  useAction('app.toggleTheme', () => setMode(resolvedMode === 'dark' ? 'light' : 'dark'));
  useAction(
    'app.search',
    () => {
      // If the search field is already open, it gets the focus back.
      if (store.get(isSearchActiveAtom)) focusZone('session-list', { intent: 'keyboard' });
      else store.set(isSearchActiveAtom, true);
    },
    { enabled: () => isZoneShown('session-list') },
  );
  useAction('app.newWindow', () => window.appBridge.menuNewWindow());
  useAction('app.quit', () => window.appBridge.menuQuit());

  useAction('nav.focusSidebar', () => focusZone('sidebar', { intent: 'keyboard' }));
  useAction('nav.focusSessionList', () => focusZone('session-list', { intent: 'keyboard' }));
  useAction('nav.focusChat', () => focusZone('chat', { intent: 'keyboard' }));
  useAction('nav.nextZone', focusNextZone, { enabled: () => isTabFree() && hasNextZone() });

  /** Keeps the focus in the chat if it is there. The message field of the next session then gets it. */
  function keepingChat(go: () => void): void {
    // Has to come before `go`, because the change of view may remove the element that has the
    // focus, and then nothing shows that it was in the chat.
    if (document.activeElement?.closest('[data-focus-zone=chat]')) focusZone('chat', { intent: 'click' });
    go();
  }
  useAction('nav.goBack', () => keepingChat(goBack));
  useAction('nav.goBackAlt', () => keepingChat(goBack));
  useAction('nav.goForward', () => keepingChat(goForward));
  useAction('nav.goForwardAlt', () => keepingChat(goForward));

  // The session is only stopped if `handleEscapePress` accepts the press. If it returns false, the
  // press ends there.
  useAction('chat.stopProcessing', () => handleEscapePress() && stopShownSession(), {
    enabled: () => !hasOpenOverlay() && shownSession()?.isProcessing === true,
  });
  useAction('chat.cyclePermissionMode', cycleShownMode, { enabled: () => isTabFree() && shownSession() !== undefined });

  useMenuEvents();
  useEffect(() => {
    // Listens in the capture phase, so the window gets the key before the elements in the page.
    // The removal must pass `true` as well, or the listener would stay.
    window.addEventListener('keydown', zoomByKey, true);
    return () => window.removeEventListener('keydown', zoomByKey, true);
  }, []);
}

/** Runs the commands of the tray's menu, and of a native menu if there is one. */
function useMenuEvents(): void {
  const { execute } = useActionRegistry();
  useEffect(() => {
    const { appBridge } = window;
    const endings = [
      appBridge.onMenuNewChat(() => execute('app.newChat')),
      appBridge.onMenuOpenSettings(() => execute('app.settings')),
      appBridge.onMenuKeyboardShortcuts(() => execute('app.keyboardShortcuts')),
      appBridge.onMenuToggleSidebar(() => execute('view.toggleSidebar')),
      appBridge.onMenuToggleFocusMode(() => execute('view.toggleFocusMode')),
    ];
    // Each subscription returned a function that ends it. Without these calls, a command would run
    // twice after the effect has run again.
    return () => endings.forEach((end) => end());
  }, [execute]);
}

function shownSession() {
  return getSessionMeta(store.get(shownSessionIdAtom) ?? '');
}

function stopShownSession(): void {
  const session = shownSession();
  if (session) stopSession(session.id);
}

function cycleShownMode(): void {
  const session = shownSession();
  if (!session) return;
  const { permissionMode } = store.get(sessionOptionsAtomFamily(session.id));
  // The next mode follows from the session's present mode and the modes that are enabled in the
  // workspace.
  changeSessionOptions(session.id, { permissionMode: nextPermissionMode(permissionMode, store.get(enabledModesAtom)) });
}

/**
 * These keys are not in the table of shortcuts. A shortcut in the table must say whether it needs Shift, but "+" needs
 * Shift only on some keyboards.
 */
const ZOOM_KEYS: Partial<Record<string, 'menuZoomIn' | 'menuZoomOut' | 'menuZoomReset'>> = {
  '+': 'menuZoomIn',
  '=': 'menuZoomIn',
  '-': 'menuZoomOut',
  '0': 'menuZoomReset',
};

function zoomByKey(event: KeyboardEvent): void {
  // Looks up the typed character and not the physical key. On a US keyboard, the same key gives
  // `=` without Shift and `+` with it, and both zoom in.
  const member = ZOOM_KEYS[event.key];
  // Keys without an entry, keys with Alt and keys that belong to a text composition pass through
  // unchanged.
  if (isComposing(event) || !member || !isModPressed(event) || event.altKey) return;
  // While an element with this attribute is in the page, the key is left to other listeners, so
  // `preventDefault` must not run before this check.
  if (document.querySelector('[data-own-zoom]')) return;
  event.preventDefault();
  void window.appBridge[member]();
}
