import { PlatformProvider } from '@zorva-agent/ui/context/platform.tsx';
import { ShikiThemeProvider } from '@zorva-agent/ui/context/shiki-theme.tsx';
import { TooltipProvider } from '@zorva-agent/ui/ui/tooltip.tsx';
import { useAtomValue } from 'jotai';
import { lazy, type ReactNode, Suspense, useEffect, useState } from 'react';
import { ActionRegistryProvider } from '@/actions/index.ts';
import { sessionsLoadedAtom } from '@/atoms/sessions.ts';
import {
  appStateAtom,
  completeOnboarding,
  loadSessions,
  sessionsErrorAtom,
  startErrorAtom,
} from '@/atoms/start-window.ts';
import { store } from '@/atoms/store.ts';
import { updateInfoAtom } from '@/atoms/updates.ts';
import { AppShell } from '@/components/app-shell/AppShell.tsx';
import { confirmLink } from '@/components/app-shell/confirm-link.tsx';
import { FailureScreen } from '@/components/app-shell/failure-screens.tsx';
import { SplashScreen } from '@/components/app-shell/splash-screen.tsx';
import { useWindowActions } from '@/components/app-shell/use-window-actions.ts';
import { FilePreviewRenderer } from '@/components/chat/file-preview.tsx';
import { ConfirmHost } from '@/components/ui/confirm.tsx';
import { EscapeInterruptProvider } from '@/context/escape-interrupt.tsx';
import { FocusProvider } from '@/context/focus.tsx';
import { ModalProvider } from '@/context/modal.tsx';
import { NavigationProvider } from '@/context/navigation.tsx';
import { useTheme } from '@/context/theme.tsx';
import { useWindowCloseHandler } from '@/hooks/use-window-close-handler.ts';
import { platformActions } from '@/hooks/useLinkInterceptor.ts';

const Onboarding = lazy(async () => ({ default: (await import('@/components/onboarding/onboarding.tsx')).Onboarding }));

export function App() {
  const appState = useAtomValue(appStateAtom);
  const startError = useAtomValue(startErrorAtom);
  // `updateInfoAtom` announces a new update with a toast, but only while something subscribes to it.
  useEffect(() => store.sub(updateInfoAtom, () => {}), []);
  return (
    <ModalProvider>
      <TooltipProvider delayDuration={0}>
        <WindowCloseHandler />
        {appState === 'onboarding' && (
          <Suspense>
            <Onboarding onComplete={completeOnboarding} />
          </Suspense>
        )}
        {appState === 'ready' && (
          <Providers>
            <Workplace />
          </Providers>
        )}
        {appState !== 'onboarding' && startError === null && <Splash />}
        {startError !== null && (
          <FailureScreen title="設定を読み込めません" text={`${startError}\n原因がなくなると、自動で続きます。`} />
        )}
        <ConfirmHost />
      </TooltipProvider>
    </ModalProvider>
  );
}

function Providers({ children }: { children: ReactNode }) {
  const { shikiTheme } = useTheme();
  return (
    <PlatformProvider actions={platformActions}>
      <ShikiThemeProvider shikiTheme={shikiTheme}>
        <ActionRegistryProvider>
          <FocusProvider>
            <EscapeInterruptProvider>
              <NavigationProvider confirmLink={confirmLink}>{children}</NavigationProvider>
            </EscapeInterruptProvider>
          </FocusProvider>
        </ActionRegistryProvider>
      </ShikiThemeProvider>
    </PlatformProvider>
  );
}

function Workplace() {
  const error = useAtomValue(sessionsErrorAtom);
  return (
    <>
      {error === null ? (
        <AppShell />
      ) : (
        <FailureScreen title="セッションを読み込めませんでした" text={error} action="再試行" onAction={loadSessions} />
      )}
      {/* Must come after `AppShell`, because React runs effects in this order, and the effects of `WindowActions`
          need the focus zones that `AppShell` registers. */}
      <WindowActions />
      <FilePreviewRenderer />
    </>
  );
}

/**
 * The splash screen. It covers the window until the first session list is loaded or has failed to load, and then fades
 * out. If the list is already loaded at the first render, there is no splash screen.
 */
function Splash() {
  const isLoaded = useAtomValue(sessionsLoadedAtom);
  const hasFailed = useAtomValue(sessionsErrorAtom) !== null;
  const [phase, setPhase] = useState<'shown' | 'exiting' | 'gone'>(isLoaded ? 'gone' : 'shown');
  if (phase === 'shown' && (isLoaded || hasFailed)) setPhase('exiting');
  if (phase === 'gone') return null;
  return <SplashScreen isExiting={phase === 'exiting'} onExitComplete={() => setPhase('gone')} />;
}

// Each of these components only calls one hook. So a change of the data that the hook reads does not render the whole
// window again.

function WindowCloseHandler() {
  useWindowCloseHandler();
  return null;
}

function WindowActions() {
  useWindowActions();
  return null;
}
