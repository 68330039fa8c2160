export { getAuthState, getSetupNeeds } from './auth-state.ts';
export {
  getValidClaudeOAuthToken,
  replaceRefusedClaudeOAuthToken,
  storeOAuthTokens,
  type ClaudeTokenResult,
} from './connection-tokens.ts';
