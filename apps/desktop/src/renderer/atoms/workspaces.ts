import { extractWorkspaceSlugFromPath } from '@zorva-agent/shared/mentions';
import { atom } from 'jotai';
import type { Workspace } from '../../shared/types.ts';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

export const workspacesAtom = atom<Workspace[]>([]);

export const activeWorkspaceAtom = atom(
  (get) => get(workspacesAtom).find(({ id }) => id === get(windowWorkspaceIdAtom)) ?? null,
);

/** The workspace's name in mentions of its skills. */
export const windowWorkspaceSlugAtom = atom((get) => {
  const id = get(windowWorkspaceIdAtom);
  const rootPath = get(activeWorkspaceAtom)?.rootPath;
  return id && rootPath ? extractWorkspaceSlugFromPath(rootPath, id) : id;
});

/** Keeps the old list if it cannot be loaded. */
export async function refreshWorkspaces(): Promise<void> {
  try {
    store.set(workspacesAtom, await window.appBridge.getWorkspaces());
  } catch (error) {
    console.error('Failed to load the workspaces:', error);
  }
}
