import type { LlmConnection, TypedError } from '@zorva-agent/core';
import { getDefaultLlmConnection, getLlmConnection, hasAnthropicApi } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { ANTHROPIC_URL } from '../interceptor/index.ts';
import { NO_PERMISSION } from './definitions.ts';

/** `detail` is a line for the user. `problem` is absent if the check has found none. */
export interface DiagnosticCheckResult {
  detail: string;
  problem?: Pick<TypedError, 'code' | 'title' | 'message'>;
}

const TIME_LIMIT_MS = 4000;

/**
 * Checks whether the provider of a connection responds and accepts the key. Without a slug, it checks the default
 * connection.
 */
export async function checkConnection(slug = getDefaultLlmConnection()): Promise<DiagnosticCheckResult> {
  const connection = getLlmConnection(slug ?? '');
  const hasApi = connection && hasAnthropicApi(connection.providerType);
  // Does not check a connection if there is a proxy. Only the runtime uses the proxy, so a check by this process would
  // say nothing about the runtime's connection.
  const hasProxy = Object.entries(process.env).some(([name, value]) => /^https?_proxy$/i.test(name) && value);
  if (!hasApi || hasProxy) return { detail: '? Connection: Not checked' };

  const address = connection.baseUrl || ANTHROPIC_URL;
  const label = getProviderLabel(address);
  try {
    const apiKey = await findApiKey(connection);
    return judge(await askForModels(address, apiKey), label, apiKey !== null);
  } catch (error) {
    const reason = networkReasonOf(error);
    // The text of other errors may contain the address, which can include a password.
    if (!reason) return { detail: `? ${label}: Check failed` };
    return {
      detail: `✗ ${label}: Unreachable (${reason})`,
      problem: {
        code: 'network_error',
        title: `${label} Unreachable`,
        message: `Cannot connect to ${label}. Check your internet connection.`,
      },
    };
  }
}

async function findApiKey(connection: LlmConnection): Promise<string | null> {
  const credentials = getCredentialManager();
  if (connection.authType === 'oauth' || !(await credentials.isForServerOf(connection))) return null;
  return credentials.getLlmApiKey(connection.slug);
}

async function askForModels(address: string, apiKey: string | null): Promise<number> {
  const response = await fetch(`${address.replace(/\/$/, '')}/v1/models`, {
    headers: { 'anthropic-version': '2023-06-01', ...(apiKey && { 'x-api-key': apiKey }) },
    redirect: 'manual', // a redirect could send the key to another server
    signal: AbortSignal.timeout(TIME_LIMIT_MS),
  });
  await response.body?.cancel();
  return response.status;
}

function judge(status: number, label: string, hasKey: boolean): DiagnosticCheckResult {
  if (status >= 500)
    return {
      detail: `✗ ${label}: Service error (${status})`,
      problem: {
        code: 'service_unavailable',
        title: `${label} Service Error`,
        message: `The ${label} is experiencing issues. Please try again later.`,
      },
    };
  if (hasKey && status === 401)
    return {
      detail: '✗ API key: Invalid or expired',
      problem: {
        code: 'invalid_credentials',
        title: 'Invalid API Key',
        message: 'Your Anthropic API key is invalid or has expired. Please update it in settings.',
      },
    };
  if (hasKey && status === 403) return { detail: '✗ API key: Insufficient permissions', problem: NO_PERMISSION };
  return { detail: `✓ ${label}: Reachable (${status})` };
}

function networkReasonOf(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  if (error.name === 'TimeoutError') return 'no answer in time';
  if (error.message !== 'fetch failed') return undefined;
  return error.cause instanceof Error && 'code' in error.cause ? String(error.cause.code) : 'no connection';
}

function getProviderLabel(address: string): string {
  if (address.includes('openrouter')) return 'OpenRouter';
  return address.includes('anthropic') ? 'Anthropic' : 'API endpoint';
}
