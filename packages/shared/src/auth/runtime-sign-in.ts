import type { AgentProvider } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { openUrl } from './open-url.ts';
import type { TokenAnswer } from './provider-request.ts';
import { SignInError } from './subscription-sign-in.ts';

// Signs in through the agent runtime, for providers where the application has no OAuth client of its own. The runtime
// uses its own client.

/** How the runtime reaches the person who signs in. */
export interface Person {
  /**
   * Opens the provider's page in the browser. Most providers then send the result to the runtime without further steps.
   */
  open(url: string): Promise<void>;
  /**
   * Resolves with the code that the person enters. Needed for a provider whose page shows a code instead of sending the
   * result to the runtime.
   */
  readCode(url: string): Promise<string>;
}

export interface RuntimeSignIn {
  signIn(person: Person, signal: AbortSignal): Promise<TokenAnswer>;
  /** Returns null if the person has to sign in again. Absent if the tokens never expire. */
  renew?(tokens: TokenAnswer): Promise<TokenAnswer | null>;
}

let runtimes: Partial<Record<AgentProvider, RuntimeSignIn>> = {};

/**
 * Sets the functions with which each runtime signs in. The application passes them in when it starts, because this
 * folder cannot import the runtimes.
 */
export function setRuntimeSignIns(signIns: typeof runtimes): void {
  runtimes = signIns;
}

/** Throws the signal's own reason if the sign-in is cancelled. */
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

/** Returns null if the person has to sign in again. Every other failure throws, because it may be temporary. */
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
