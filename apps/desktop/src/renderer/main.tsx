import './index.css';
import { useAtomValue } from 'jotai';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { startWindow } from '@/atoms/start-window.ts';
import { CrashBoundary } from '@/components/app-shell/failure-screens.tsx';
import { Toaster } from '@/components/ui/toaster.tsx';
import { ThemeProvider } from '@/context/theme.tsx';
import { startCrashReports } from '@/lib/crash-reports.ts';
import { App } from './App.tsx';
import { mount } from './mount.tsx';

function Root() {
  return (
    <ThemeProvider activeWorkspaceId={useAtomValue(windowWorkspaceIdAtom)}>
      <App />
      <Toaster />
    </ThemeProvider>
  );
}

/** The window is drawn after this time at the latest, even if its sessions are not loaded yet. */
const LONG_START_MS = 500;

startCrashReports();
// Waits for the window's data, so that the window is complete when it is first drawn.
void Promise.race([startWindow(), new Promise((resolve) => setTimeout(resolve, LONG_START_MS))]).finally(() =>
  mount(
    <CrashBoundary>
      <Root />
    </CrashBoundary>,
  ),
);
