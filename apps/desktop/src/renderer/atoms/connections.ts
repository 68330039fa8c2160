import { toast } from 'sonner';
import { z } from 'zod';
import { CREDENTIAL_ISSUE_TITLE, CREDENTIAL_ISSUES } from '@/lib/credential-issues.ts';
import { KEYS } from '@/lib/local-storage.ts';
import { navigate, routes } from '@/lib/navigate.ts';
import type { LlmConnectionWithStatus } from '../../shared/types.ts';
import { applicationAtom, createResource } from './resource.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

const connections = createResource<LlmConnectionWithStatus[]>({
  name: 'connections',
  keyAtom: applicationAtom,
  initial: [],
  load: () => window.appBridge.listLlmConnectionsWithStatus(),
  subscribe: (reload) => {
    const endings = [window.appBridge.onLlmConnectionsChanged(reload), window.appBridge.onSettingsChanged(reload)];
    return () => endings.forEach((end) => end());
  },
});

export const llmConnectionsAtom = connections.valueAtom;
export const refreshLlmConnections = connections.reload;

export const showConnectionIconsAtom = storedAtom(KEYS.showConnectionIcons, z.boolean(), true);

showConnectionIconsAtom.onMount = (set) => {
  // Reads the stored value again when another window changes it.
  const follow = ({ key }: StorageEvent) => key?.endsWith(KEYS.showConnectionIcons) && set((stored) => stored);
  window.addEventListener('storage', follow);
  return () => window.removeEventListener('storage', follow);
};

/** Loads the list of connections for the first time. Rejects if that fails. */
export async function loadLlmConnections(): Promise<void> {
  await connections.reload();
  const error = store.get(connections.errorAtom);
  if (error) throw new Error(error);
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
