import type { AuthState, AuthType, LlmConnection, SetupNeeds } from '@zorva-agent/core';
import { authTypeToCredentialType, getActiveWorkspace, getPreferredLlmConnections } from '../config/index.ts';
import { getCredentialManager } from '../credentials/index.ts';

export async function getAuthState(): Promise<AuthState> {
  const active = getActiveWorkspace();
  return { billing: await getBilling(), workspace: { hasWorkspace: active !== null, active } };
}

/**
 * The setup is complete as soon as one connection can sign in. `hasCredentials` is also true for a connection that
 * needs no stored credential.
 */
export function getSetupNeeds({ billing: { type, hasCredentials } }: AuthState): SetupNeeds {
  return {
    needsBillingConfig: !hasCredentials && type === null,
    needsCredentials: !hasCredentials && type !== null,
    isFullyConfigured: hasCredentials,
  };
}

/**
 * Returns the billing type of the first connection that can sign in. If there is none, returns the billing type of the
 * default connection.
 */
async function getBilling(): Promise<AuthState['billing']> {
  const connections = getPreferredLlmConnections();
  for (const connection of connections) {
    if (await getCredentialManager().canSignIn(connection)) return { type: typeOf(connection), hasCredentials: true };
  }
  return { type: connections[0] ? typeOf(connections[0]) : null, hasCredentials: false };
}

function typeOf({ authType }: LlmConnection): AuthType | null {
  return authTypeToCredentialType(authType);
}
