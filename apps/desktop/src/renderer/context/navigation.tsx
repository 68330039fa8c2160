import { useAtomValue } from 'jotai';
import { type ReactNode, useEffect, useMemo } from 'react';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import type { NavigationState } from '../../shared/navigation.ts';
import { type ConfirmLink, followRoute, navigateToSource, startNavigation } from './navigation/router.ts';
import { goBack, goForward, historyAtom } from './navigation/views.ts';
import { createRequiredContext } from './required.ts';

const moves = { navigate: followRoute, navigateToSource, goBack, goForward };

type NavigationContextValue = typeof moves & {
  navigationState: NavigationState;
  canGoBack: boolean;
  canGoForward: boolean;
};

const [NavigationContext, useNavigation] = createRequiredContext<NavigationContextValue>(
  'useNavigation must be used within NavigationProvider',
);

export { useNavigation };

export const useNavigationState = () => useAtomValue(navigationStateAtom);

export function NavigationProvider({ confirmLink, children }: { confirmLink: ConfirmLink; children: ReactNode }) {
  useEffect(() => startNavigation(confirmLink), [confirmLink]);
  const navigationState = useNavigationState();
  const { entries, position } = useAtomValue(historyAtom);
  const canGoBack = position > 0;
  const canGoForward = position < entries.length - 1;
  const value = useMemo(
    () => ({ ...moves, navigationState, canGoBack, canGoForward }),
    [navigationState, canGoBack, canGoForward],
  );
  return <NavigationContext value={value}>{children}</NavigationContext>;
}
