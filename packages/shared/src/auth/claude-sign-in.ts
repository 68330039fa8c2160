import { clearOAuthState, exchangeClaudeCode, hasValidOAuthState, startClaudeOAuth } from './claude-oauth.ts';
import type { TokenAnswer } from './provider-request.ts';
import { signInThroughRuntime } from './runtime-sign-in.ts';
import { signInWayOf } from './sign-in-ways.ts';
import { SignInError } from './subscription-sign-in.ts';

// The two steps of a Claude sign-in: opening the provider's page, and entering the code that the page shows. If the
// application has no OAuth client of its own, the Claude runtime does the sign-in with its client.

interface AwaitedCode {
  state: string | null;
  enter(code: string): void;
  tokens: Promise<TokenAnswer>;
}

/** Set while the runtime's sign-in waits for a code. */
let awaited: AwaitedCode | null = null;
let signIn = new AbortController();

/** Whether a sign-in is waiting for its code. */
export const hasClaudeSignIn = (): boolean => awaited !== null || hasValidOAuthState();

/** Opens the page that shows the person a code, and returns its address. Cancels a sign-in that is still running. */
export function beginClaudeSignIn(onStatus: (status: string) => void = () => {}): Promise<string> {
  cancelClaudeSignIn();
  if (signInWayOf('anthropic') !== 'runtime') return startClaudeOAuth(onStatus);
  const { signal } = (signIn = new AbortController());
  return new Promise((resolve, reject) => {
    const readCode = (url: string) =>
      new Promise<string>((enter) => {
        awaited = { state: new URL(url).searchParams.get('state'), enter, tokens };
        resolve(url);
      });
    const tokens = signInThroughRuntime('anthropic', onStatus, signal, readCode);
    tokens.catch(reject);
  });
}

/** Exchanges the pasted code for tokens. */
export async function finishClaudeSignIn(
  pasted: string,
  onStatus: (status: string) => void = () => {},
): Promise<TokenAnswer> {
  if (!awaited) return exchangeClaudeCode(pasted, onStatus);
  const { state, enter, tokens } = awaited;
  // Checks the code's state first, because a wrong code would end the runtime's sign-in.
  if (!pasted.endsWith(`#${state}`))
    throw new SignInError('wrong-code', 'The code is not whole, or of another sign-in');
  awaited = null;
  enter(pasted);
  return tokens;
}

export function cancelClaudeSignIn(): void {
  signIn.abort(new Error('OAuth flow cancelled'));
  awaited = null;
  clearOAuthState();
}
