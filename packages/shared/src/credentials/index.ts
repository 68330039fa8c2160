export {
  accountToCredentialId,
  credentialIdToAccount,
  isLlmCredential,
  isSourceCredential,
  isValidCredentialType,
} from './identifiers.ts';
export {
  CredentialManager,
  getCredentialManager,
  type ClaudeOAuthCredentials,
  type IamCredentials,
  type LlmOAuthCredentials,
  type ServiceAccountCredentials,
  type WorkspaceOAuthCredentials,
} from './manager.ts';
