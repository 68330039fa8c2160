import type { Workspace } from './workspaces.ts';

/** Whether an agent can run: how its connection is paid for, and which workspace is active. */
export interface AuthState {
  billing: {
    type: AuthType | null;
    hasCredentials: boolean;
  };
  workspace: {
    hasWorkspace: boolean;
    active: Workspace | null;
  };
}

export type AuthType = 'api_key' | 'oauth_token';

/**
 * How people sign in to a model subscription: through a client of the application's own, or through the agent runtime's.
 * "none": not at all, until the publisher of the application has set one of them up.
 */
export type SignInWay = 'own-client' | 'runtime' | 'none';

/** What the user still has to set up. */
export interface SetupNeeds {
  needsBillingConfig: boolean;
  needsCredentials: boolean;
  isFullyConfigured: boolean;
}
