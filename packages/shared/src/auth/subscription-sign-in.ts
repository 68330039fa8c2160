import { generatePKCE, generateState } from './pkce.ts';

// What the sign-ins to model subscriptions have in common.

/** "unsupported": this version of the agent runtime signs nobody in. */
export type SignInFailure =
  | 'not-set-up'
  | 'unsupported'
  | 'ports-taken'
  | 'no-browser'
  | 'wrong-code'
  | 'not-completed';

/** A failure that the person reads in a sentence of ours. */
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

/** What a provider's sign-in remembers until the code is there. Of one at a time, for 10 minutes. */
export class PendingSignIn {
  #pending: PendingOAuthState | null = null;

  /** Takes the place of an earlier one. Returns what the provider gets to see. */
  begin(): { code_challenge: string; code_challenge_method: 'S256'; state: string } {
    const { verifier, challenge } = generatePKCE();
    const state = generateState(32);
    this.#pending = { state, codeVerifier: verifier, expiresAt: Date.now() + LIFETIME_MS };
    return { code_challenge: challenge, code_challenge_method: 'S256', state };
  }

  /** Also one that is too old. */
  get current(): Readonly<PendingOAuthState> | null {
    return this.#pending;
  }

  isValid(): boolean {
    return this.#pending !== null && Date.now() <= this.#pending.expiresAt;
  }

  /** Fails when there is none, or it is too old. */
  get(): PendingOAuthState {
    const pending = this.#pending;
    if (!pending) throw new Error('No OAuth state found. Please start the authentication flow again.');
    if (this.isValid()) return pending;
    this.end();
    throw new Error('OAuth state expired (older than 10 minutes). Please try again.');
  }

  /** Forgets it, unless another one has taken its place. */
  end(pending = this.#pending): void {
    if (this.#pending === pending) this.#pending = null;
  }
}

/** Fails when one of a provider's settings is empty. `CLIENT_ID` of "CLAUDE" is set by `CLAUDE_OAUTH_CLIENT_ID`. */
export function requireSettings(provider: string, settings: Record<string, string | number>): void {
  const missing = Object.keys(settings).filter((name) => !settings[name]);
  if (missing.length === 0) return;
  const variables = missing.map((name) => `${provider}_OAUTH_${name}`).join(', ');
  const reason = `This sign-in is not configured. Set these environment variables: ${variables}`;
  throw new SignInError('not-set-up', reason);
}
