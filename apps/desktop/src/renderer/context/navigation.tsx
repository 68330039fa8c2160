/*
 * Starts the handling of routes while the provider is mounted, and gives components the current
 * view, the history state and the functions for moving around through one hook.
 */
import { useAtomValue } from 'jotai';
import { type ReactNode, useEffect } from 'react';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { type ConfirmLink, followRoute, navigateToSource, startNavigation } from './navigation/router.ts';
import { goBack, goForward, historyAtom } from './navigation/views.ts';
import { createRequiredContext } from './required.ts';

/**
 * This context has no data. It only lets `useNavigation` check that there is a provider, because routes do not work
 * without one.
 */
const [NavigationContext, useProvider] = createRequiredContext<true>(
  'useNavigation must be used within NavigationProvider',
);

export const useNavigationState = () => useAtomValue(navigationStateAtom);

export function useNavigation() {
  useProvider();
  const navigationState = useNavigationState();
  const { entries, position } = useAtomValue(historyAtom);
  // With three entries and position 2, the user can go back but not forward.
  const canGoBack = position > 0;
  const canGoForward = position < entries.length - 1;
  return { navigate: followRoute, navigateToSource, goBack, goForward, navigationState, canGoBack, canGoForward };
}

export function NavigationProvider({ confirmLink, children }: { confirmLink: ConfirmLink; children: ReactNode }) {
  // What `startNavigation` returns is the effect's cleanup. A new `confirmLink` function starts
  // navigation again, so callers should pass a stable one.
  useEffect(() => startNavigation(confirmLink), [confirmLink]);
  return <NavigationContext value>{children}</NavigationContext>;
}
