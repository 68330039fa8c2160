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
  /** Where to find the credential. */
  hint?: string;
  headerName?: string;
  headerNames?: string[];
  /** Only with the mode "basic", where absent means yes. */
  passwordRequired?: boolean;
}

/** The name that pages know it by. */
export type CredentialRequest = CredentialAuthRequest;

interface SourceAuthRequest {
  requestId: string;
  sessionId: string;
  sourceSlug: string;
  sourceName: string;
  /** The server that the credential is for, without a query. Shown to the user, who gives it to no other one. */
  sourceUrl?: string;
}

export type CredentialInputMode = 'bearer' | 'basic' | 'header' | 'query' | 'multi-header';

/** Names of the form's fields in place of the usual ones. */
export interface CredentialLabels {
  credential?: string;
  username?: string;
  password?: string;
}
