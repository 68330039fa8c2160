import { firstFreeName } from '@zorva-agent/shared/utils/slugs';
import type { LlmConnectionSetup, Outcome } from '../../../shared/records.ts';
import type { ApiKeySubmitData } from './api-key-form.ts';
import type { DeviceCode } from './onboarding-state.ts';
import { type ApiSetupMethod, SETUP_METHODS } from './setup-methods.ts';

/**
 * One attempt to sign in or to test a key. It returns the data to save, or "needs-code" if the user has to paste a code
 * first. The errors that it throws have texts for the user.
 */
export type Attempt = (slug: string, signal: AbortSignal) => Promise<Omit<LlmConnectionSetup, 'slug'> | 'needs-code'>;

/** Returns an unused slug for a new connection, so that no stored connection is overwritten. */
export async function resolveSlugForMethod(method: ApiSetupMethod): Promise<string> {
  const connections = await window.appBridge.listLlmConnections();
  return firstFreeName(SETUP_METHODS[method].baseSlug, (name) => connections.some(({ slug }) => slug === name));
}

export function tryKey(method: ApiSetupMethod, form: ApiKeySubmitData): Attempt {
  const { apiKey, baseUrl, connectionDefaultModel, models } = form;
  return async (slug) => {
    const isOpenAi = method === 'openai_api_key';
    if (!apiKey && isOpenAi) throw new Error('Please enter a valid OpenAI API key');
    if (!apiKey && !baseUrl) throw new Error('Please enter a valid API key');
    const test = isOpenAi ? window.appBridge.testOpenAiConnection : window.appBridge.testApiConnection;
    await succeeded(test(apiKey, baseUrl, models), 'Connection test failed');
    // If the form has no address, the key was tested at the provider's own address. `null` then removes a stored
    // address, so that another server does not receive the key. The connection is read only now, because its address may
    // have changed since the form was opened.
    const stored = (await window.appBridge.listLlmConnections()).find((connection) => connection.slug === slug);
    const noAddress = stored?.baseUrl ? null : undefined;
    return { credential: apiKey, baseUrl: baseUrl ?? noAddress, defaultModel: connectionDefaultModel, models };
  };
}

/**
 * Creates an attempt to sign in. The main process stores the tokens itself, under the connection's slug. So the attempt
 * returns no credential.
 */
export function trySignIn(method: ApiSetupMethod, onDeviceCode: (code: DeviceCode) => void): Attempt {
  const { appBridge } = window;
  return async (slug, signal) => {
    switch (method) {
      case 'claude_oauth':
        cancelOnAbort(signal, appBridge.clearClaudeOAuthState);
        await succeeded(appBridge.startClaudeOAuth(), 'Failed to start OAuth');
        return 'needs-code';
      case 'chatgpt_oauth':
        cancelOnAbort(signal, appBridge.cancelChatGptOAuth);
        await succeeded(appBridge.startChatGptOAuth(slug), 'ChatGPT authentication failed');
        return {};
      case 'copilot_oauth': {
        cancelOnAbort(signal, appBridge.cancelCopilotOAuth);
        const unsubscribe = appBridge.onCopilotDeviceCode((code) => !signal.aborted && onDeviceCode(code));
        await succeeded(appBridge.startCopilotOAuth(slug), 'GitHub authentication failed').finally(unsubscribe);
        return {};
      }
      default:
        throw new Error('This connection uses API keys, not OAuth.');
    }
  };
}

export function tryCode(code: string): Attempt {
  return async (slug) => {
    if (!code.trim()) throw new Error('Please enter the authorization code');
    await succeeded(window.appBridge.exchangeClaudeCode(code.trim(), slug), 'Failed to exchange code');
    return {};
  };
}

/** Throws if the request has failed. The error has the text of the answer, or `failure` if there is none. */
export async function succeeded(answer: Promise<Outcome>, failure: string): Promise<void> {
  const outcome = await answer;
  if (!outcome.success) throw new Error(outcome.error || failure);
}

function cancelOnAbort(signal: AbortSignal, cancel: () => Promise<unknown>): void {
  signal.addEventListener('abort', () => {
    cancel().catch((error: unknown) => console.error('[Onboarding] Failed to cancel the sign-in:', error));
  });
}
