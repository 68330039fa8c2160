import { atom } from 'jotai';
import { z } from 'zod';
import { KEYS } from '@/lib/local-storage.ts';
import type { LlmConnectionWithStatus } from '../../shared/types.ts';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

export const llmConnectionsAtom = atom<LlmConnectionWithStatus[]>([]);

/** The slug of the connection that the window's workspace prefers to the application's default. */
export const workspaceDefaultLlmConnectionAtom = atom<string | undefined>(undefined);

export const showConnectionIconsAtom = storedAtom(KEYS.showConnectionIcons, z.boolean(), true);

showConnectionIconsAtom.onMount = (set) => {
  // Another window has changed it.
  const follow = ({ key }: StorageEvent) => key?.endsWith(KEYS.showConnectionIcons) && set((stored) => stored);
  window.addEventListener('storage', follow);
  return () => window.removeEventListener('storage', follow);
};

/** After a failure both stay as they were. */
export async function refreshLlmConnections(): Promise<void> {
  const workspaceId = store.get(windowWorkspaceIdAtom);
  try {
    store.set(llmConnectionsAtom, await window.appBridge.listLlmConnectionsWithStatus());
    const settings = workspaceId ? await window.appBridge.getWorkspaceSettings(workspaceId) : null;
    if (workspaceId !== store.get(windowWorkspaceIdAtom)) return;
    store.set(workspaceDefaultLlmConnectionAtom, settings?.defaultLlmConnection);
  } catch (error) {
    console.error('Failed to load the connections:', error);
  }
}
