import { atom } from 'jotai';
import { z } from 'zod';
import { KEYS } from '@/lib/local-storage.ts';
import type { LlmConnectionWithStatus } from '../../shared/types.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

export const llmConnectionsAtom = atom<LlmConnectionWithStatus[]>([]);

export const showConnectionIconsAtom = storedAtom(KEYS.showConnectionIcons, z.boolean(), true);

showConnectionIconsAtom.onMount = (set) => {
  // Another window has changed it.
  const follow = ({ key }: StorageEvent) => key?.endsWith(KEYS.showConnectionIcons) && set((stored) => stored);
  window.addEventListener('storage', follow);
  return () => window.removeEventListener('storage', follow);
};

/** After a failure the list stays as it was. */
export async function refreshLlmConnections(): Promise<void> {
  try {
    store.set(llmConnectionsAtom, await window.appBridge.listLlmConnectionsWithStatus());
  } catch (error) {
    console.error('Failed to load the connections:', error);
  }
}
