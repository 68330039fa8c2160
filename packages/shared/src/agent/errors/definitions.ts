import type { ErrorAction, ErrorCode, TypedError } from '@zorva-agent/core';

export type ErrorDefinition = Omit<TypedError, 'code' | 'originalError'>;

export const RETRY: ErrorAction = { key: 'r', label: 'Retry', action: 'retry' };

export function openSettings(label: string): ErrorAction {
  return { key: 's', label, command: '/settings', action: 'settings' };
}

const OPEN_WORKSPACE_MENU: ErrorAction = { key: 'w', label: 'Open workspace menu', command: '/workspace' };

/** The default texts for each error. The code that detects the error can replace them. */
export const ERROR_DEFINITIONS: Record<ErrorCode, ErrorDefinition> = {
  invalid_api_key: {
    title: 'Invalid API Key',
    message: 'Your Anthropic API key was rejected. It may be invalid or expired.',
    actions: [openSettings('Update API key')],
    canRetry: false,
  },
  invalid_credentials: {
    title: 'Invalid Credentials',
    message: 'Your API key or OAuth token is missing or invalid.',
    actions: [openSettings('Update credentials')],
    canRetry: false,
  },
  expired_oauth_token: {
    title: 'Session Expired',
    message: 'Your Claude Max session has expired.',
    actions: [{ key: 'r', label: 'Re-authenticate', action: 'reauth' }, openSettings('Switch API setup')],
    canRetry: false,
  },
  token_expired: {
    title: 'Workspace Session Expired',
    message: 'Your workspace authentication has expired. Please re-authenticate the workspace.',
    actions: [OPEN_WORKSPACE_MENU],
    canRetry: false,
  },
  rate_limited: {
    title: 'Rate Limited',
    message: 'Too many requests. Please wait a moment.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  service_error: {
    title: 'Service Error',
    message: 'The AI service is temporarily unavailable.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  service_unavailable: {
    title: 'Service Unavailable',
    message: 'The AI service is experiencing issues. All credentials appear valid. Try again in a moment.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  network_error: {
    title: 'Connection Error',
    message: 'Could not connect to the server. Check your internet connection.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  mcp_auth_required: {
    title: 'Workspace Authentication Required',
    message: 'Your workspace connection needs to be re-authenticated.',
    actions: [OPEN_WORKSPACE_MENU],
    canRetry: false,
  },
  mcp_unreachable: {
    title: 'MCP Server Unreachable',
    message: 'Cannot connect to the Zorva MCP server. Check your network connection.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  billing_error: {
    title: 'Payment Required',
    message: 'Your account has a billing issue. Check your Anthropic account status.',
    actions: [openSettings('Update credentials')],
    canRetry: false,
  },
  model_no_tool_support: {
    title: 'Model Does Not Support Tools',
    message:
      'The selected model does not support tool/function calling, which is required for Zorva Agent. Please choose a model with tool support (e.g., Claude, GPT-4, Gemini).',
    actions: [openSettings('Change model')],
    canRetry: false,
  },
  invalid_model: {
    title: 'Invalid Model',
    message: 'The selected model was not found. Please check your model configuration in settings.',
    actions: [openSettings('Change model')],
    canRetry: false,
  },
  data_policy_error: {
    title: 'Data Policy Restriction',
    message:
      'OpenRouter blocked this request due to your data policy settings. Configure your privacy settings at openrouter.ai/settings/privacy to allow this model.',
    actions: [openSettings('Open Settings')],
    canRetry: false,
  },
  invalid_request: {
    title: 'Invalid Request',
    message: 'The API rejected this request.',
    actions: [RETRY],
    canRetry: true,
  },
  image_too_large: {
    title: 'Image Too Large',
    message: 'The image exceeds API limits (max 8000px or 5MB). Please resize or use a smaller image.',
    actions: [],
    canRetry: false,
  },
  provider_error: {
    title: 'AI Provider Error',
    message: 'The AI provider is experiencing issues. This is not a problem with your setup.',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  unknown_error: {
    title: 'Error',
    message: 'An unexpected error occurred.',
    actions: [RETRY],
    canRetry: true,
  },
};

export const NO_CONNECTION: ErrorDefinition = {
  title: '接続がありません',
  message: '「設定 → AI」で接続を追加すると、メッセージを送信できます。',
  actions: [openSettings('接続を追加')],
  canRetry: false,
};

/** The provider accepts the key, but the key does not allow this request. */
export const NO_PERMISSION = {
  code: 'invalid_credentials',
  title: 'API Key Permission Error',
  message: 'Your API key does not have permission to access the API. Check your Anthropic dashboard.',
} as const;

/** Checks whether the user must do something about the account or its credentials. */
export function isBillingError({ code }: TypedError): boolean {
  return ['billing_error', 'invalid_api_key', 'expired_oauth_token'].includes(code);
}

export function canAutoRetry(error: TypedError): error is TypedError & { retryDelayMs: number } {
  return error.canRetry && error.retryDelayMs !== undefined;
}
