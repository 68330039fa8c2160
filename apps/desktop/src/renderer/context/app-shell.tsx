/*
 * Gives panels and pages one context value with the app's commands and a few pieces of shared
 * data, plus small hooks that read a single session's state from atoms. `useAppShellContextValue`
 * builds the value, `AppShellProvider` passes it down and `useAppShellContext` reads it.
 * Fast-changing state such as messages stays out of the value, so a change there does not redraw
 * the readers of the context.
 */
import { useAtomValue } from 'jotai';
import { use, useMemo } from 'react';
import { llmConnectionsAtom, refreshLlmConnections, workspaceDefaultLlmConnectionAtom } from '@/atoms/connections.ts';
import { getDraft, setDraftText } from '@/atoms/drafts.ts';
import { pendingPermissionAtomFamily, respondToPermission } from '@/atoms/questions.ts';
import { sendMessage } from '@/atoms/send-message.ts';
import * as commands from '@/atoms/session-commands.ts';
import { changeSessionOptions, type SessionOptionUpdates, sessionOptionsAtomFamily } from '@/atoms/session-options.ts';
import { sessionAtomFamily, sessionMetaAtomFamily, windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { selectWorkspace } from '@/atoms/start-window.ts';
import { activeWorkspaceAtom, refreshWorkspaces, workspacesAtom } from '@/atoms/workspaces.ts';
import { handleOpenFile, handleOpenUrl } from '@/hooks/useLinkInterceptor.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import type { PermissionMode } from '../../shared/types.ts';
import { createRequiredContext } from './required.ts';

/**
 * Created once for the module, so these functions keep their identity between renders and need no
 * place in the dependencies of `useAppShellContextValue`.
 */
const callbacks = {
  onCreateSession: commands.createSession,
  onDeleteSession: commands.deleteSession,
  onRenameSession: commands.renameSession,
  onFlagSession: commands.flagSession,
  onUnflagSession: commands.unflagSession,
  onArchiveSession: commands.archiveSession,
  onUnarchiveSession: commands.unarchiveSession,
  onMarkSessionUnread: commands.markSessionUnread,
  onSetActiveViewingSession: commands.setActiveViewingSession,
  onSessionStatusChange: commands.setSessionStatus,
  onSessionLabelsChange: commands.setSessionLabels,
  onSessionSourcesChange: commands.setSessionSources,
  onSessionOptionsChange: changeSessionOptions,
  onSendMessage: sendMessage,
  onRespondToPermission: respondToPermission,
  getDraft,
  onInputChange: setDraftText,
  onOpenFile: handleOpenFile,
  onOpenUrl: handleOpenUrl,
  onSelectWorkspace: selectWorkspace,
  onRefreshWorkspaces: refreshWorkspaces,
  refreshLlmConnections,
  // The wrapper takes no arguments, so a click event from a button is not passed on to `navigate`.
  onOpenSettings: () => navigate(routes.view.settings()),
  onOpenKeyboardShortcuts: () => navigate(routes.view.settings('shortcuts')),
};

/** What panels and pages can do, and the little data that seldom changes. All else is read from atoms. */
export type AppShellContextType = ReturnType<typeof useAppShellContextValue>;

const [AppShellProvider, useAppShellContext] = createRequiredContext<AppShellContextType>(
  'useAppShellContext must be used within an AppShellProvider',
);

export { AppShellProvider, useAppShellContext };

/**
 * Reads the context directly, without the provider check of `useAppShellContext`, for components
 * that can also be drawn outside the shell.
 */
export const useOptionalAppShellContext = () => use(AppShellProvider);

/** The value for a real window. */
export function useAppShellContextValue() {
  const workspaces = useAtomValue(workspacesAtom);
  const activeWorkspaceId = useAtomValue(windowWorkspaceIdAtom);
  const llmConnections = useAtomValue(llmConnectionsAtom);
  const workspaceDefaultLlmConnection = useAtomValue(workspaceDefaultLlmConnectionAtom);
  // A new object would redraw the readers of the context, so one is made only if one of the four
  // values changes.
  return useMemo(
    () => ({ ...callbacks, workspaces, activeWorkspaceId, llmConnections, workspaceDefaultLlmConnection }),
    [workspaces, activeWorkspaceId, llmConnections, workspaceDefaultLlmConnection],
  );
}

/** With its messages: the component is drawn again for every piece of text. */
export const useSession = (sessionId: string) => useAtomValue(sessionAtomFamily(sessionId));
/**
 * Reads a separate atom from `useSession`, for components that need no messages.
 */
export const useSessionMeta = (sessionId: string) => useAtomValue(sessionMetaAtomFamily(sessionId));
export const useActiveWorkspace = () => useAtomValue(activeWorkspaceAtom);
export const usePendingPermission = (sessionId: string) => useAtomValue(pendingPermissionAtomFamily(sessionId));

export function useSessionOptionsFor(sessionId: string) {
  const options = useAtomValue(sessionOptionsAtomFamily(sessionId));
  // `toggleUltrathink` and `isSafeModeActive` use the options of the render that created them, so
  // the object must be rebuilt when `options` changes. If ultrathink is off, the toggle sends `{
  // ultrathinkEnabled: true }`, and the next toggle needs the new options to send false.
  return useMemo(() => {
    const setOptions = (updates: SessionOptionUpdates) => changeSessionOptions(sessionId, updates);
    return {
      options,
      setOptions,
      // `Key` ties the value to its option, so the compiler rejects a value of another option's
      // type. `setOption('permissionMode', 'safe')` sends `{ permissionMode: 'safe' }`.
      setOption: <Key extends keyof SessionOptionUpdates>(key: Key, value: SessionOptionUpdates[Key]) =>
        setOptions({ [key]: value }),
      toggleUltrathink: () => setOptions({ ultrathinkEnabled: !options.ultrathinkEnabled }),
      setPermissionMode: (permissionMode: PermissionMode) => setOptions({ permissionMode }),
      isSafeModeActive: () => options.permissionMode === 'safe',
    };
  }, [sessionId, options]);
}
