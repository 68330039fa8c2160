import { atom } from 'jotai';
import { toast } from 'sonner';
import { z } from 'zod';
import { CREDENTIAL_ISSUE_TITLE, CREDENTIAL_ISSUES } from '@/lib/credential-issues.ts';
import { KEYS } from '@/lib/local-storage.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import type { LlmConnectionWithStatus } from '../../shared/types.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

export const llmConnectionsAtom = atom<LlmConnectionWithStatus[]>([]);

export const showConnectionIconsAtom = storedAtom(KEYS.showConnectionIcons, z.boolean(), true);

showConnectionIconsAtom.onMount = (set) => {
  // Reads the stored value again when another window changes it.
  const follow = ({ key }: StorageEvent) => key?.endsWith(KEYS.showConnectionIcons) && set((stored) => stored);
  window.addEventListener('storage', follow);
  return () => window.removeEventListener('storage', follow);
};

/** Loads the list of connections. If this fails, the old list stays. */
export async function refreshLlmConnections(): Promise<void> {
  try {
    store.set(llmConnectionsAtom, await window.appBridge.listLlmConnectionsWithStatus());
  } catch (error) {
    console.error('Failed to load the connections:', error);
  }
}

/** Shows a warning if the default connection or the credential file cannot be used. Called when a window opens. */
export async function reportCredentialIssue(): Promise<void> {
  try {
    const [issue] = (await window.appBridge.getCredentialHealth()).issues;
    if (!issue) return;
    toast.warning(CREDENTIAL_ISSUE_TITLE, {
      id: CREDENTIAL_ISSUE_TITLE,
      description: CREDENTIAL_ISSUES[issue.type],
      duration: 10_000,
      action: { label: '設定を開く', onClick: () => navigate(routes.view.settings('ai')) },
    });
  } catch (error) {
    console.error('Failed to check the credentials:', error);
  }
}
