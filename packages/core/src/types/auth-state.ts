import type { Workspace } from './workspaces.ts';

/** What an agent needs before it can run: a credential for the model, and an active workspace. */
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
 * How people can sign in to a model subscription: through the application's own OAuth client, or through the client of
 * the agent runtime. It is "none" if the application's publisher has set up neither of them.
 */
export type SignInWay = 'own-client' | 'runtime' | 'none';

/** What the user still has to set up. */
export interface SetupNeeds {
  needsBillingConfig: boolean;
  needsCredentials: boolean;
  isFullyConfigured: boolean;
}
