export { getAuthState, getSetupNeeds } from './auth-state.ts';
export {
  getValidChatGptTokens,
  getValidClaudeOAuthToken,
  replaceRefusedOAuthToken,
  storeOAuthTokens,
  type ClaudeTokenResult,
} from './connection-tokens.ts';
