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

/** After this time the window is drawn without its sessions. */
const LONG_START_MS = 500;

startCrashReports();
// Drawn once, with all that it shows, and not first without.
void Promise.race([startWindow(), new Promise((resolve) => setTimeout(resolve, LONG_START_MS))]).finally(() =>
  mount(
    <CrashBoundary>
      <Root />
    </CrashBoundary>,
  ),
);
