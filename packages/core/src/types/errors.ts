/** A classified failure, shown to the user in place of the raw error. */
export interface TypedError {
  code: ErrorCode;
  title: string;
  message: string;
  details?: string[];
  actions: ErrorAction[];
  /** Whether sending the message again can succeed. */
  canRetry: boolean;
  retryDelayMs?: number;
  originalError?: string;
}

export type ErrorCode =
  | 'invalid_api_key'
  | 'invalid_credentials'
  | 'expired_oauth_token'
  | 'token_expired'
  | 'rate_limited'
  | 'service_error'
  | 'service_unavailable'
  | 'network_error'
  | 'mcp_auth_required'
  | 'mcp_unreachable'
  | 'billing_error'
  | 'model_no_tool_support'
  | 'invalid_model'
  | 'data_policy_error'
  | 'invalid_request'
  | 'image_too_large'
  | 'provider_error'
  | 'unknown_error';

export interface ErrorAction {
  /** One letter, such as "r" for "Retry". */
  key: string;
  label: string;
  /** A slash command. */
  command?: string;
  action?: 'settings' | 'retry' | 'reauth';
}
