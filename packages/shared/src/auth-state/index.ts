export { getAuthState, getSetupNeeds } from './auth-state.ts';
export { getValidClaudeOAuthToken, storeOAuthTokens, type ClaudeTokenResult } from './connection-tokens.ts';
