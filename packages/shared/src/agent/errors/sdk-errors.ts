import type { SDKAssistantMessageError } from '@anthropic-ai/claude-agent-sdk';
import type { ErrorCode, TypedError } from '@zorva-agent/core';
import { isWebPage } from '@zorva-agent/core/utils';
import { withoutSecrets } from '../../utils/index.ts';
import type { LastApiError } from '../interceptor/index.ts';
import { ERROR_DEFINITIONS, NO_PERMISSION, RETRY, type ErrorDefinition } from './definitions.ts';
import { parseError } from './parse-error.ts';

/** A failed request to the model's provider, as a message of the Claude runtime reports it. */
export interface SDKErrorReport {
  /**
   * The field `error` of the assistant message that reports the failure. Absent for a failure that only the result
   * message reports.
   */
  code?: SDKAssistantMessageError;
  /** The text of the message that reports the failure. */
  text: string;
  /**
   * The latest failed response in the same run. It explains the failure better than the runtime's text, which is often
   * the same for different failures, and sometimes wrong.
   */
  apiError: LastApiError | null;
}

export function mapSDKErrorToTypedError({ code: sdkCode, text, apiError }: SDKErrorReport): TypedError {
  const answer = apiError && isAbout(apiError, sdkCode, text) ? apiError : null;
  const reason = `Error: ${withoutSecrets(answer ? messageOf(answer) : text.replace(/^API Error: /, ''))}`;
  const special = SPECIAL_FAILURES.find(([pattern]) => pattern.test(text))?.[1];
  if (special)
    return {
      ...ERROR_DEFINITIONS[special.code],
      message: text,
      ...special,
      details: [reason],
      retryDelayMs: undefined,
    };
  const code = answer ? codeOfAnswer(answer) : codeOfText(text, sdkCode);
  const definition = SDK_DEFINITIONS[code] ?? ERROR_DEFINITIONS[code];
  return { code, ...definition, details: [reason, ...(definition.details ?? [])] };
}

/**
 * Checks whether the latest failed response explains this failure. The response can also belong to an earlier failure
 * from which the runtime has recovered, or to a sub-agent.
 */
function isAbout({ status }: LastApiError, sdkCode: SDKErrorReport['code'], text: string): boolean {
  if (sdkCode === 'unknown') return text.includes(String(status));
  const isTemporary = status === 429 || status >= 500;
  return isTemporary === (sdkCode === 'rate_limit' || sdkCode === 'server_error');
}

/**
 * These errors may be recognised by the words of a response. All others are recognised by its status, because a
 * response can contain their words by chance.
 */
const REQUEST_ERRORS: ErrorCode[] = [
  'billing_error',
  'data_policy_error',
  'image_too_large',
  'invalid_model',
  'model_no_tool_support',
];

export function codeOfAnswer({ status, message }: Pick<LastApiError, 'status' | 'message'>): ErrorCode {
  if (status === 401 || status === 403) {
    if (/oauth|bearer token/i.test(message)) return 'expired_oauth_token';
    return status === 401 ? 'invalid_api_key' : 'invalid_credentials';
  }
  if (status === 402) return 'billing_error';
  if (status === 429) return 'rate_limited';
  if (status === 408 || status >= 500) return 'service_error';
  const { code } = parseError(message);
  if (REQUEST_ERRORS.includes(code)) return code;
  return status === 404 && /model/i.test(message) ? 'invalid_model' : 'invalid_request';
}

const CODES: Record<SDKAssistantMessageError, ErrorCode> = {
  authentication_failed: 'invalid_api_key',
  billing_error: 'billing_error',
  rate_limit: 'rate_limited',
  invalid_request: 'invalid_request',
  max_output_tokens: 'invalid_request',
  server_error: 'service_error',
  unknown: 'unknown_error',
};

function codeOfText(text: string, sdkCode: SDKErrorReport['code'] = 'unknown'): ErrorCode {
  const { code } = parseError(text);
  return code === 'unknown_error' ? CODES[sdkCode] : code;
}

function messageOf({ status, statusText, message }: LastApiError): string {
  return isWebPage(message) ? `${status} ${statusText}`.trim() : message;
}

/** Failures for which the runtime has its own text. These entries add a title or an explanation. */
const SPECIAL_FAILURES: [RegExp, Pick<TypedError, 'code' | 'title'> & { message?: string }][] = [
  // This entry has no `message`, so the user sees the runtime's text, which says when the limit ends.
  [/\blimit · resets\b/, { code: 'rate_limited', title: '利用上限に達しました' }],
  [
    /^prompt is too long/i,
    {
      code: 'invalid_request',
      title: '会話が長すぎます',
      message:
        '会話が長すぎて、モデルが読み取れません。/compact を送信して短くするか、新しいセッションを始めてください。',
    },
  ],
  [
    /output token maximum/,
    {
      code: 'invalid_request',
      title: '回答が長すぎます',
      message: '回答がモデルの書ける長さを超えました。小さく分けて依頼してください。',
    },
  ],
  [
    /^not logged in/i,
    {
      code: 'invalid_credentials',
      title: '認証情報がありません',
      message: 'APIキーまたは OAuth トークンがありません。設定で追加してください。',
    },
  ],
  [/API Error: 403\b(?!.*OAuth)/, NO_PERMISSION],
];

/** Texts that replace the general ones when a Claude request fails. */
const SDK_DEFINITIONS: Partial<Record<ErrorCode, ErrorDefinition>> = {
  invalid_api_key: {
    title: 'Authentication Failed',
    message: 'Unable to authenticate with Anthropic. Your API key may be invalid or expired.',
    details: ['Check your API key in settings', 'Ensure your API key has not been revoked'],
    actions: [{ key: 's', label: 'Settings', action: 'settings' }, RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  billing_error: {
    title: 'Billing Error',
    message: 'Your account has a billing issue.',
    details: ['Check your Anthropic account billing status'],
    actions: [{ key: 's', label: 'Update credentials', action: 'settings' }],
    canRetry: false,
  },
  rate_limited: {
    title: 'Rate Limit Exceeded',
    message: 'Too many requests. Please wait a moment before trying again.',
    details: ['Rate limits reset after a short period', 'Consider upgrading your plan for higher limits'],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  invalid_request: {
    title: 'Invalid Request',
    message: 'The API rejected this request.',
    details: [
      'Try removing any attachments and resending',
      'Check if images are in a supported format (PNG, JPEG, GIF, WebP)',
    ],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  network_error: {
    title: 'Connection Error',
    message: 'Unable to connect to the API server. Check your internet connection.',
    details: [
      'Verify your network connection is active',
      'Check if the API endpoint is accessible',
      'Firewall or VPN may be blocking the connection',
    ],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  unknown_error: {
    title: 'Unknown Error',
    message: 'An unexpected error occurred.',
    details: ['This may be a temporary issue', 'Check your network connection'],
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
};
