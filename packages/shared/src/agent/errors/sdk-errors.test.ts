import type { TypedError } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { mapSDKErrorToTypedError, type SDKErrorReport } from './index.ts';

const limit = "You've hit your session limit · resets 9:51am (UTC)";
const cut = 'API Error: ECONNRESET: The socket connection was closed unexpectedly.';

// The texts in the first column come from the runtime.
test.each<[string, SDKErrorReport['code'], [status: number, message: string] | null, Partial<TypedError>]>([
  [
    'Your account does not have access to Claude. Please login again or contact your administrator.',
    'authentication_failed',
    [403, 'OAuth token has been revoked. Please obtain a new token.'],
    { code: 'expired_oauth_token' },
  ],
  [
    'Failed to authenticate. API Error: 403 {"error":{"message":"No access"}}',
    'authentication_failed',
    [403, 'No access'],
    { code: 'invalid_credentials', title: 'API Key Permission Error', details: ['Error: No access'] },
  ],
  [
    "There's an issue with the selected model (claude-none). It may not exist or you may not have access to it.",
    'invalid_request',
    [404, 'model: claude-none'],
    { code: 'invalid_model' },
  ],
  [
    'API Error: 400 {"error":{"message":"…"}}',
    'unknown',
    [400, 'messages.3: `tool_use` ids were found without `tool_result` blocks, at most 500 are supported'],
    { code: 'invalid_request' },
  ],
  [
    'API Error: 502 <html>… · check status.claude.com',
    'server_error',
    [502, '<html><h1>502 Bad Gateway</h1></html>'],
    { code: 'service_error', details: ['Error: 502 Answer'] },
  ],
  [limit, 'rate_limit', [429, 'Try later'], { code: 'rate_limited', message: limit, retryDelayMs: undefined }],
  ['Prompt is too long', 'invalid_request', [400, 'prompt is too long'], { title: '会話が長すぎます' }],
  [cut, 'unknown', [400, 'what a sub-agent has met'], { code: 'network_error' }],
  [
    'API Error: 402 {"error":{"message":"Pay for sk-ant-1234 first"}}',
    'unknown',
    null,
    { code: 'billing_error', details: expect.arrayContaining([expect.stringContaining('for [REDACTED] first')]) },
  ],
  ["undefined is not an object (evaluating 'K.input_tokens')", undefined, null, { code: 'unknown_error' }],
])('%s', (text, code, answer, expected) => {
  const apiError = answer && { status: answer[0], statusText: 'Answer', message: answer[1], timestamp: 0 };
  expect(mapSDKErrorToTypedError({ code, text, apiError })).toMatchObject(expected);
});
