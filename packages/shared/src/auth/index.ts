export { generateCallbackPage, type CallbackPageOptions } from './callback-page.ts';
export * from './oauth.ts';
export { setConsentQuestion, type SignInHosts } from './consent-question.ts';
export { setUrlOpener } from './open-url.ts';
export type * from './types.ts';
export * from './chatgpt-oauth.ts';
export {
  authenticateWithClaude,
  clearOAuthState,
  exchangeClaudeCode,
  getCurrentOAuthState,
  hasValidOAuthState,
  refreshClaudeToken,
  startClaudeOAuth,
} from './claude-oauth.ts';
export { renewThroughRuntime, setRuntimeSignIns, type Person, type RuntimeSignIn } from './runtime-sign-in.ts';
export { SignInError, type SignInFailure } from './subscription-sign-in.ts';
export { beginClaudeSignIn, cancelClaudeSignIn, finishClaudeSignIn, hasClaudeSignIn } from './claude-sign-in.ts';
export type { TokenAnswer } from './provider-request.ts';
export { signInWayOf } from './sign-in-ways.ts';
export { cancelGithubOAuth, startGithubOAuth, type DeviceCodeInfo } from './github-oauth.ts';
export { isMultiHeaderCredential, type ApiCredential, type BasicCredential } from './api-credential.ts';
export { networkReasonOf } from './http.ts';
export { isGoogleOAuthConfigured } from './google-oauth.ts';
export { isMicrosoftOAuthConfigured } from './microsoft-oauth.ts';
export { isSlackOAuthConfigured } from './slack-oauth.ts';
export * from './provider-services.ts';
export * from './source-credential-manager.ts';
export { followMovedWorkspace, migrateSourceCredentials } from './source-credential-places.ts';
export {
  AUTH_TOOLS,
  explainForeignHost,
  getAuthToolName,
  getSourcesNeedingAuth,
  sourceNeedsAuthentication,
} from './source-sign-in.ts';
export * from './oauth-settings.ts';
export * from './token-refresh.ts';
