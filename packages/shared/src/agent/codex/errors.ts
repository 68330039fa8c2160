/*
 * Turns Codex failures into errors with a title and advice for the user. `toFailure` handles the
 * error of a turn: it tries a known code, then an HTTP status, then a broken stream, and otherwise
 * keeps the raw text in a plain Error. `parseCodexError` hands a failure of unknown type to the
 * shared explainer. Both use the same table of explanations, so a change there affects both.
 */
import type { ErrorCode, TypedError } from '@zorva-agent/core';
import { messageOf } from '../interceptor/index.ts';
import {
  explainAnswer,
  explainCode,
  ExplainedError,
  explainFailure,
  signInRequired,
  type Explanation,
  type OwnExplanations,
} from '../kept-runtime/failure.ts';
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

const NO_PERMISSION: Explanation = {
  code: 'invalid_credentials',
  title: 'API Key Permission Error',
  message: 'Your account does not have permission to use this API or model. Check the connection in Settings → AI.',
};

/**
 * The key and the explanation's own `code` can differ: `billing_error` leads to QUOTA, which
 * reports `rate_limited` but, unlike RATE_LIMITED, has no retry delay.
 */
const OWN_EXPLANATIONS: OwnExplanations = {
  invalid_api_key: REFUSED,
  expired_oauth_token: REFUSED,
  invalid_credentials: NO_PERMISSION,
  billing_error: QUOTA,
  rate_limited: RATE_LIMITED,
};

/** The server's codes for failures without an HTTP status. */
const CODES: Record<string, ErrorCode> = {
  unauthorized: 'invalid_api_key',
  usageLimitExceeded: 'billing_error',
  serverOverloaded: 'service_error',
  internalServerError: 'service_error',
};

export function parseCodexError(failure: unknown): TypedError {
  return explainFailure(failure, OWN_EXPLANATIONS);
}

/**
 * The info is a plain string or an object whose first value holds the status, so `{ cause: {
 * httpStatusCode: 429 } }` gives 429. The second check is needed because `typeof null` is also
 * 'object'.
 */
export function statusOf({ codexErrorInfo: info }: Pick<TurnError, 'codexErrorInfo'>): number | null | undefined {
  return typeof info === 'object' && info ? Object.values(info)[0]?.httpStatusCode : undefined;
}

/** Explains a failure by its code or HTTP status. The text is used only if both are missing. */
export function toFailure({ message: said, codexErrorInfo: info }: TurnError): Error {
  const message = messageOf(said);
  const explain = (explanation: Explanation) => new ExplainedError(explanation, message || said);
  // The quota marker is searched in the raw text and wins over the server's code. A string that
  // CODES does not list leaves the decision to the status.
  const code = /\binsufficient_quota\b/.test(said) ? 'billing_error' : typeof info === 'string' && CODES[info];
  if (code) return explain(explainCode(code, OWN_EXPLANATIONS));

  // If Codex reports only the body of a response, the status was 400.
  const status =
    statusOf({ codexErrorInfo: info }) ?? (message === said ? Number(/\bstatus:? (\d{3})\b/.exec(said)?.[1]) : 400);
  // The address is removed from the message, because words in the address could lead to a wrong explanation.
  if (status >= 400)
    return explain(explainAnswer({ status, message: message.replace(/, url: .*$/s, '') }, OWN_EXPLANATIONS));
  // Reached when the status is below 400, or NaN because the text names none.
  const isCutOff = /^stream disconnected\b/.test(said);
  return isCutOff ? explain(explainCode('network_error', OWN_EXPLANATIONS)) : new Error(said);
}
