import { generatePKCE, generateState } from './pkce.ts';

// What the sign-ins to model subscriptions have in common.

/** "unsupported" means that this version of the agent runtime offers no sign-in. */
export type SignInFailure =
  | 'not-set-up'
  | 'unsupported'
  | 'ports-taken'
  | 'no-browser'
  | 'wrong-code'
  | 'not-completed';

/** An error that the application shows as a translated sentence, chosen by `failure`. */
export class SignInError extends Error {
  readonly failure: SignInFailure;

  constructor(failure: SignInFailure, reason: string) {
    super(reason);
    this.failure = failure;
  }
}

const LIFETIME_MS = 10 * 60_000;

export interface PendingOAuthState {
  state: string;
  codeVerifier: string;
  expiresAt: number;
}

/** Stores the state of one sign-in until its code arrives, for at most 10 minutes. */
export class PendingSignIn {
  #pending: PendingOAuthState | null = null;

  /** Starts a sign-in and replaces an earlier one. Returns the fields to send to the provider. */
  begin(): { code_challenge: string; code_challenge_method: 'S256'; state: string } {
    const { verifier, challenge } = generatePKCE();
    const state = generateState(32);
    this.#pending = { state, codeVerifier: verifier, expiresAt: Date.now() + LIFETIME_MS };
    return { code_challenge: challenge, code_challenge_method: 'S256', state };
  }

  /** The state of the sign-in, even if it has expired. */
  get current(): Readonly<PendingOAuthState> | null {
    return this.#pending;
  }

  isValid(): boolean {
    return this.#pending !== null && Date.now() <= this.#pending.expiresAt;
  }

  /** Throws if there is no sign-in, or if it has expired. */
  get(): PendingOAuthState {
    const pending = this.#pending;
    if (!pending) throw new Error('No OAuth state found. Please start the authentication flow again.');
    if (this.isValid()) return pending;
    this.end();
    throw new Error('OAuth state expired (older than 10 minutes). Please try again.');
  }

  /** Removes the state, unless a newer sign-in has replaced it. */
  end(pending = this.#pending): void {
    if (this.#pending === pending) this.#pending = null;
  }
}

/**
 * Throws if one of the settings is empty. The message names the environment variables, such as `CLAUDE_OAUTH_CLIENT_ID`
 * for the provider "CLAUDE" and the setting `CLIENT_ID`.
 */
export function requireSettings(provider: string, settings: Record<string, string | number>): void {
  const missing = Object.keys(settings).filter((name) => !settings[name]);
  if (missing.length === 0) return;
  const variables = missing.map((name) => `${provider}_OAUTH_${name}`).join(', ');
  const reason = `This sign-in is not configured. Set these environment variables: ${variables}`;
  throw new SignInError('not-set-up', reason);
}
