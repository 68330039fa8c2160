import './playground.css';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { Toaster } from '@/components/ui/toaster.tsx';
import { ThemeProvider } from '@/context/theme.tsx';
import { mount } from '@/mount.tsx';
import { ensureMockAppBridge } from './mock-bridge.ts';
import { WORKSPACE_ID } from './samples/workspace.ts';
import { PlaygroundApp } from './shell/playground-app.tsx';

ensureMockAppBridge();
// Components need the id of a workspace to request its statuses and labels.
store.set(windowWorkspaceIdAtom, WORKSPACE_ID);
mount(
  <ThemeProvider>
    <PlaygroundApp />
    <Toaster />
  </ThemeProvider>,
);
