import type { ErrorCode, TypedError } from '@zorva-agent/core';
import { ERROR_DEFINITIONS } from './definitions.ts';

// Finds the type of a failure from its text alone. The patterns must not search far ahead from each word, because a
// server can send any text, and a slow pattern would block the application.

const REFUSED = /\b401\b|unauthorized|invalid api key|invalid x-api-key|authentication failed/;
const EXITED = /exited with code|process exited/;

/** The first rule whose patterns all match is used. */
const RULES: [ErrorCode, ...RegExp[]][] = [
  ['data_policy_error', /data policy|privacy/],
  [
    'model_no_tool_support',
    /no endpoints found that support tool use|function calling not available|(not|n't) support tool|tool[^.]{0,99}\bnot\b[^.]{0,99}support/,
  ],
  ['invalid_model', /is not a valid model|model not found|invalid model|issue with the selected model/],
  // Only whole numbers match, because a port or an id can contain the same digits.
  ['billing_error', /\b402\b|payment required|credit balance is too low/],
  ['expired_oauth_token', REFUSED, /oauth|token|session/],
  ['invalid_api_key', REFUSED],
  ['rate_limited', /\b429\b|rate limit|too many requests/],
  ['service_error', /\b(500|502|503|504|529)\b|internal server error|service unavailable|overloaded/],
  [
    'network_error',
    /network|econnrefused|econnreset|enotfound|etimedout|fetch failed|connection|unable to connect|timed out|invalid url/,
  ],
  ['mcp_auth_required', /mcp/, /auth/],
  ['image_too_large', /image/, /exceed|too large/],
  ['invalid_api_key', EXITED, /api.?key|credential/],
  ['service_error', EXITED],
];

export function parseError(failure: unknown): TypedError {
  const text = extractErrorMessages(failure);
  const lowerCaseText = text.toLowerCase();
  const rule = RULES.find(([, ...patterns]) => patterns.every((pattern) => pattern.test(lowerCaseText)));
  const code = rule?.[0] ?? 'unknown_error';
  const error = { code, ...ERROR_DEFINITIONS[code], originalError: failure instanceof Error ? failure.message : text };
  const model = code === 'model_no_tool_support' && findModel(text);
  if (model) {
    error.message = `Model "${model}" does not support tool/function calling, which is required for Zorva Agent. Please choose a different model with tool support in Settings.`;
  }
  return error;
}

/** Returns the texts of an error, of its causes, and of the output of the program that failed. */
export function extractErrorMessages(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  const { message, cause, stdout, stderr, output }: Error & { stdout?: unknown; stderr?: unknown; output?: unknown } =
    failure;
  const written = [stdout, stderr, output].filter((text) => typeof text === 'string');
  return [message, ...(cause ? [extractErrorMessages(cause)] : []), ...written].join(' ');
}

/** Parses an error that the agent's runtime shows as if it were an answer. Returns null for other texts. */
export function parseSDKErrorText(text: string): TypedError | null {
  const line = text.trim();
  const isError =
    !line.includes('\n') && (line.startsWith('API Error:') || (line.length < 200 && line.includes(' · ')));
  return isError ? parseError(line) : null;
}

export function isSDKErrorText(text: string): boolean {
  return parseSDKErrorText(text) !== null;
}

/**
 * Finds the name of the model. An unquoted word after "model" must contain a digit or a slash, because of texts like
 * "this model does not support tools".
 */
function findModel(text: string): string | undefined {
  const match =
    /model[:\s]+(?:['"]([\w/:.-]+)['"]|([\w/:.-]{0,99}[\d/][\w/:.-]*))|['"]([\w/:.-]+)['"]\s+does not support/i.exec(
      text,
    );
  return match?.slice(1).find(Boolean);
}
