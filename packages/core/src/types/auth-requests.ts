import type { GoogleService, MicrosoftService, SlackService } from './sources.ts';

/** An agent's request that the user signs in to a source. */
export type AuthRequest =
  | (SourceAuthRequest & { type: 'oauth' })
  | (SourceAuthRequest & { type: 'oauth-google'; service?: GoogleService })
  | (SourceAuthRequest & { type: 'oauth-slack'; service?: SlackService })
  | (SourceAuthRequest & { type: 'oauth-microsoft'; service?: MicrosoftService })
  | CredentialAuthRequest;

/** The user types the credential into a form. */
export interface CredentialAuthRequest extends SourceAuthRequest {
  type: 'credential';
  mode: CredentialInputMode;
  labels?: CredentialLabels;
  description?: string;
  /** Tells the user where to find the credential. */
  hint?: string;
  headerName?: string;
  headerNames?: string[];
  /** Only used with the mode "basic". True by default. */
  passwordRequired?: boolean;
}

/** The pages use this name for `CredentialAuthRequest`. */
export type CredentialRequest = CredentialAuthRequest;

interface SourceAuthRequest {
  requestId: string;
  sessionId: string;
  sourceSlug: string;
  sourceName: string;
  /**
   * The address of the server that receives the credential, without a query. It is shown so that the user can check it.
   */
  sourceUrl?: string;
}

export type CredentialInputMode = 'bearer' | 'basic' | 'header' | 'query' | 'multi-header';

/** Labels that replace the usual names of the form's fields. */
export interface CredentialLabels {
  credential?: string;
  username?: string;
  password?: string;
}
