import type { TypedError } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { ERROR_DEFINITIONS } from '../errors/index.ts';
import { ExplainedError, explainFailure, signInRequired, type Explanation } from '../kept-runtime/failure.ts';

export const NOT_SIGNED_IN = signInRequired(
  'You need to authenticate with your GitHub account. Check your GitHub OAuth credentials.',
);

export const NOT_FOUND: Explanation = {
  code: 'network_error',
  title: 'Copilot SDK Not Found',
  message: 'Could not start the Copilot SDK. Make sure it is installed and accessible.',
};

const BILLING: Explanation = {
  code: 'billing_error',
  title: 'Payment Required',
  message: 'Your account has a billing issue. Check your GitHub Copilot plan.',
};

const NO_MODELS: Explanation = {
  code: 'service_error',
  title: 'Model Access Denied',
  message:
    'Could not access model list. Your Copilot plan may not support this feature, or the service may be temporarily unavailable.',
  retryDelayMs: 2000,
};

export function parseCopilotError(failure: unknown): TypedError {
  const reason = reasonOf(failure);
  const hasNoModels = !(failure instanceof ExplainedError) && /\b(?:list models|models\.list)\b/i.test(reason);
  return explainFailure(hasNoModels ? new ExplainedError(NO_MODELS, reason) : failure, {
    invalid_api_key: NOT_SIGNED_IN,
    expired_oauth_token: NOT_SIGNED_IN,
    billing_error: BILLING,
  });
}

/** The runtime quotes the provider's whole answer, as JSON and with all its headers. */
export function toListingFailure(failure: unknown): unknown {
  const status = /"kind":"http","status":(\d+)/.exec(reasonOf(failure))?.[1];
  if (!status) return failure;
  const explanation = status === '401' ? NOT_SIGNED_IN : NO_MODELS;
  return new ExplainedError(explanation, `${explanation.message} (HTTP ${status})`);
}

/** By what the runtime knows of it. Words count only where it knows nothing. */
export function toFailure(error: { errorType: string; message: string; statusCode?: number }): Error {
  const { errorType, message, statusCode: status = 0 } = error;
  const common = (code: 'rate_limited' | 'service_error' | 'network_error') => ({ code, ...ERROR_DEFINITIONS[code] });
  const explanations: [boolean, Explanation][] = [
    [status === 401 || status === 403 || ['authentication', 'authorization'].includes(errorType), NOT_SIGNED_IN],
    [status === 429 || errorType === 'rate_limit', common('rate_limited')],
    [status >= 500, common('service_error')],
    [['network', 'connection'].includes(errorType), common('network_error')],
  ];
  const explanation = explanations.find(([isIt]) => isIt)?.[1];
  if (!explanation) return new Error(message);
  return new ExplainedError({ ...explanation, message: message || explanation.message });
}
