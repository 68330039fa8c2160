import type { AuthState, SetupNeeds } from '@zorva-agent/core';
import {
  authTypeToCredentialType,
  getActiveWorkspace,
  getDefaultLlmConnection,
  getLlmConnection,
} from '../config/index.ts';
import { getCredentialManager } from '../credentials/index.ts';

export async function getAuthState(): Promise<AuthState> {
  const active = getActiveWorkspace();
  return { billing: await getBilling(), workspace: { hasWorkspace: active !== null, active } };
}

/** A connection that can sign in is all it takes, also when nothing of it is stored here. */
export function getSetupNeeds({ billing: { type, hasCredentials } }: AuthState): SetupNeeds {
  return {
    needsBillingConfig: !hasCredentials && type === null,
    needsCredentials: !hasCredentials && type !== null,
    isFullyConfigured: hasCredentials,
  };
}

/** How the default connection is paid for. */
async function getBilling(): Promise<AuthState['billing']> {
  const connection = getLlmConnection(getDefaultLlmConnection() ?? '');
  if (!connection) return { type: null, hasCredentials: false };
  const hasCredentials = await getCredentialManager().canSignIn(connection);
  return { type: authTypeToCredentialType(connection.authType), hasCredentials };
}
