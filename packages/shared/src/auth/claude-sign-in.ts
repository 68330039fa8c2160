import { clearOAuthState, exchangeClaudeCode, hasValidOAuthState, startClaudeOAuth } from './claude-oauth.ts';
import type { TokenAnswer } from './provider-request.ts';
import { signInThroughRuntime } from './runtime-sign-in.ts';
import { signInWayOf } from './sign-in-ways.ts';
import { SignInError } from './subscription-sign-in.ts';

// The two steps of a Claude sign-in, as a client of our own or as that of the Claude runtime.

interface AwaitedCode {
  state: string | null;
  enter(code: string): void;
  tokens: Promise<TokenAnswer>;
}

/** Of the runtime's sign-in, once its page is open. */
let awaited: AwaitedCode | null = null;
let signIn = new AbortController();

/** Whether a code can be taken. */
export const hasClaudeSignIn = (): boolean => awaited !== null || hasValidOAuthState();

/** Opens the page that shows the person a code, and returns its address. Ends a sign-in that still runs. */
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

/** Trades the code that the person has pasted for tokens. */
export async function finishClaudeSignIn(
  pasted: string,
  onStatus: (status: string) => void = () => {},
): Promise<TokenAnswer> {
  if (!awaited) return exchangeClaudeCode(pasted, onStatus);
  const { state, enter, tokens } = awaited;
  // A refused code ends the runtime's sign-in, so one that cannot be right is not tried.
  if (!pasted.endsWith(`#${state}`))
    throw new SignInError('wrong-code', 'The code is not whole, or of another sign-in');
  awaited = null;
  enter(pasted);
  return tokens;
}

/** Ends a running sign-in with "OAuth flow cancelled". */
export function cancelClaudeSignIn(): void {
  signIn.abort(new Error('OAuth flow cancelled'));
  awaited = null;
  clearOAuthState();
}
