import type { ErrorCode, TypedError } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import {
  explainAnswer,
  explainCode,
  ExplainedError,
  explainFailure,
  signInRequired,
  type Explanation,
  type OwnExplanations,
} from '../kept-runtime/failure.ts';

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

const OWN_EXPLANATIONS: OwnExplanations = {
  invalid_api_key: NOT_SIGNED_IN,
  invalid_credentials: NOT_SIGNED_IN,
  expired_oauth_token: NOT_SIGNED_IN,
  billing_error: BILLING,
};

interface FailedSession {
  errorType: string;
  message: string;
  statusCode?: number;
}

/** The runtime's names for failures without an HTTP status. */
const CODES: Record<string, ErrorCode> = {
  authentication: 'invalid_api_key',
  authorization: 'invalid_api_key',
  rate_limit: 'rate_limited',
  quota: 'billing_error',
  network: 'network_error',
  connection: 'network_error',
};

/** The start of the runtime's message after it has repeated a request, and no attempt has returned an answer. */
const NO_ANSWER = 'Execution failed: Failed to get response from the AI model';

export function parseCopilotError(failure: unknown): TypedError {
  const reason = reasonOf(failure);
  const hasNoModels = !(failure instanceof ExplainedError) && /\b(?:list models|models\.list)\b/i.test(reason);
  return explainFailure(hasNoModels ? new ExplainedError(NO_MODELS, reason) : failure, OWN_EXPLANATIONS);
}

/** Replaces the runtime's message, because it contains the provider's whole response with all headers. */
export function toListingFailure(failure: unknown): unknown {
  const status = /"kind":"http","status":(\d+)/.exec(reasonOf(failure))?.[1];
  if (!status) return failure;
  const explanation = status === '401' ? NOT_SIGNED_IN : NO_MODELS;
  return new ExplainedError(explanation, `${explanation.message} (HTTP ${status})`);
}

/** Explains a failure by its HTTP status or type. The text is used only if both are unknown. */
export function mapSessionError({ errorType, message, statusCode }: FailedSession): Error {
  const status = statusCode ?? Number(/^Execution failed: (\d{3})\b/.exec(message)?.[1]);
  const code = CODES[errorType] ?? (message.startsWith(NO_ANSWER) ? 'network_error' : undefined);
  // An exhausted quota can have the status of a busy provider, but waiting does not help.
  const isExplained = status >= 400 && errorType !== 'quota';
  const known = isExplained
    ? explainAnswer({ status, message }, OWN_EXPLANATIONS)
    : code && explainCode(code, OWN_EXPLANATIONS);
  if (!known) return new Error(message);
  // Shows the runtime's message if it is written for users, because it explains more. A message that starts with
  // "Execution failed" is written for developers.
  const isForUser = message && !message.startsWith('Execution failed');
  return new ExplainedError(isForUser ? { ...known, message } : known, message || known.message);
}
