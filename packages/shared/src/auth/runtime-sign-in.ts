import type { AgentProvider } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { openUrl } from './open-url.ts';
import type { TokenAnswer } from './provider-request.ts';
import { SignInError } from './subscription-sign-in.ts';

// Where the application is no client of a provider itself, the agent runtime signs the person in, as the client that it is.

/** Who signs in. */
export interface Person {
  /** Shows the provider's page. Mostly the browser then comes back to the runtime by itself. */
  open(url: string): Promise<void>;
  /** Where it does not, the page shows a code. */
  readCode(url: string): Promise<string>;
}

export interface RuntimeSignIn {
  signIn(person: Person, signal: AbortSignal): Promise<TokenAnswer>;
  /** Null when only a new sign-in helps. Absent where tokens have no end. */
  renew?(tokens: TokenAnswer): Promise<TokenAnswer | null>;
}

let runtimes: Partial<Record<AgentProvider, RuntimeSignIn>> = {};

/** The application says, once, how its runtimes sign in: they know this folder, and it does not know them. */
export function setRuntimeSignIns(signIns: typeof runtimes): void {
  runtimes = signIns;
}

/** Fails with the signal's own reason when it is cancelled. */
export async function signInThroughRuntime(
  provider: AgentProvider,
  onStatus: (status: string) => void,
  signal: AbortSignal,
  readCode: Person['readCode'] = async () => '',
): Promise<TokenAnswer> {
  const open = async (url: string) => {
    onStatus('Opening browser for authentication...');
    await openUrl(url).catch((error: unknown) => {
      throw new SignInError('no-browser', reasonOf(error));
    });
    signal.throwIfAborted(); // The person may have cancelled while the browser opened.
    onStatus('Waiting for authentication...');
  };
  onStatus('Starting the agent runtime...');
  try {
    const tokens = await runtimeOf(provider).signIn({ open, readCode }, signal);
    signal.throwIfAborted();
    onStatus('Authentication successful!');
    return tokens;
  } catch (error) {
    signal.throwIfAborted();
    throw error instanceof SignInError ? error : new SignInError('not-completed', reasonOf(error));
  }
}

/** Null when only a new sign-in helps. Every other failure may pass. */
export async function renewThroughRuntime(provider: AgentProvider, tokens: TokenAnswer): Promise<TokenAnswer | null> {
  const { renew } = runtimeOf(provider);
  if (!renew) throw new Error('These tokens are not renewed');
  return renew(tokens);
}

function runtimeOf(provider: AgentProvider): RuntimeSignIn {
  const runtime = runtimes[provider];
  if (!runtime) throw new Error('No agent runtime signs in here');
  return runtime;
}
