import type { TypedError } from '@zorva-agent/core';
import { ERROR_DEFINITIONS } from '../errors/index.ts';
import { ExplainedError, explainFailure, signInRequired, type Explanation } from '../kept-runtime/failure.ts';
import type { TurnError } from './protocol.ts';

const BILLING_SITE = 'platform.openai.com';

export const NOT_FOUND: Explanation = {
  code: 'network_error',
  title: 'Codex Not Found',
  message: 'Could not start the Codex app-server. Make sure Codex is installed and accessible in your PATH.',
};

export const FAILED_TO_START: Explanation = {
  code: 'network_error',
  title: 'Codex Failed to Start',
  message: `The Codex app-server started but did not respond. This may be caused by an expired OpenAI quota or network issue. Check your OpenAI billing at ${BILLING_SITE}.`,
};

const REFUSED = signInRequired(
  'You need to authenticate with your OpenAI account. Check the connection in Settings → AI.',
);

const QUOTA: Explanation = {
  code: 'rate_limited',
  title: 'OpenAI Quota Exceeded',
  message: `Your OpenAI API quota has been exceeded. Check your plan and billing at ${BILLING_SITE}.`,
};

const RATE_LIMITED: Explanation = {
  code: 'rate_limited',
  title: 'Rate Limited',
  message: 'Too many requests to OpenAI. Please wait a moment before trying again.',
  retryDelayMs: 5000,
};

const SERVICE_ERROR: Explanation = { code: 'service_error', ...ERROR_DEFINITIONS.service_error };

export function parseCodexError(failure: unknown): TypedError {
  return explainFailure(failure, {
    invalid_api_key: REFUSED,
    expired_oauth_token: REFUSED,
    billing_error: QUOTA,
    rate_limited: RATE_LIMITED,
  });
}

/** By what the server knows of it. Words count only where it knows nothing. */
export function toFailure({ message, codexErrorInfo: info }: TurnError): Error {
  const told = typeof info === 'object' && info ? Object.values(info)[0]?.httpStatusCode : undefined;
  const status = told ?? Number(/\bstatus:? (\d{3})\b/.exec(message)?.[1]);
  const explanations: [boolean, Explanation][] = [
    [info === 'unauthorized' || status === 401, REFUSED],
    [info === 'usageLimitExceeded' || /\binsufficient_quota\b/.test(message), QUOTA],
    [status === 429, RATE_LIMITED],
    [info === 'serverOverloaded' || info === 'internalServerError' || status >= 500, SERVICE_ERROR],
  ];
  const explanation = explanations.find(([isIt]) => isIt)?.[1];
  return explanation ? new ExplainedError(explanation, message) : new Error(message);
}
