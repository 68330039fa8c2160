import { extractWorkspaceSlugFromPath } from '@zorva-agent/shared/mentions';
import { atom } from 'jotai';
import type { Workspace } from '../../shared/types.ts';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

export const workspacesAtom = atom<Workspace[]>([]);

export const activeWorkspaceAtom = atom(
  (get) => get(workspacesAtom).find(({ id }) => id === get(windowWorkspaceIdAtom)) ?? null,
);

/** The name that stands for the workspace in mentions of its skills, as in `[skill:my-workspace:review]`. */
export const windowWorkspaceSlugAtom = atom((get) => {
  const id = get(windowWorkspaceIdAtom);
  const rootPath = get(activeWorkspaceAtom)?.rootPath;
  return id && rootPath ? extractWorkspaceSlugFromPath(rootPath, id) : id;
});

/** Loads the list of workspaces. If this fails, the old list stays. */
export async function refreshWorkspaces(): Promise<void> {
  try {
    store.set(workspacesAtom, await window.appBridge.getWorkspaces());
  } catch (error) {
    console.error('Failed to load the workspaces:', error);
  }
}
