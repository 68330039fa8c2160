import type { CredentialId, CredentialType } from '@zorva-agent/core';
import { normalizePathForComparison } from '@zorva-agent/core/utils';

// A credential is stored under its account key. The key joins the credential's type and its owner with "::", such as
// "llm_api_key::claude-max".

const LLM_CREDENTIAL_TYPES: readonly CredentialType[] = ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'];

const SOURCE_CREDENTIAL_TYPES: readonly CredentialType[] = [
  'source_oauth',
  'source_bearer',
  'source_apikey',
  'source_basic',
];

const VALID_CREDENTIAL_TYPES: readonly CredentialType[] = [
  'anthropic_api_key',
  'claude_oauth',
  ...LLM_CREDENTIAL_TYPES,
  'workspace_oauth',
  ...SOURCE_CREDENTIAL_TYPES,
];

const CREDENTIAL_DELIMITER = '::';
const NO_SCOPE = 'global';

export function isValidCredentialType(text: string): text is CredentialType {
  return VALID_CREDENTIAL_TYPES.some((type) => type === text);
}

export function isLlmCredential(type: CredentialType): boolean {
  return LLM_CREDENTIAL_TYPES.includes(type);
}

export function isSourceCredential(type: CredentialType): boolean {
  return SOURCE_CREDENTIAL_TYPES.includes(type);
}

/**
 * Returns the `workspaceId` for credentials of sources. It contains the whole path, because two workspaces may have the
 * same folder name.
 */
export function credentialScopeOf(workspaceRoot: string): string {
  return normalizePathForComparison(workspaceRoot);
}

export function credentialIdToAccount({ type, connectionSlug, workspaceId, sourceId }: CredentialId): string {
  return [type, ...scopeOf()].join(CREDENTIAL_DELIMITER);

  function scopeOf(): string[] {
    if (isLlmCredential(type) && connectionSlug) return [connectionSlug];
    if (type === 'workspace_oauth' && workspaceId) return [workspaceId];
    // The name of a workspace's folder may contain "::". A colon in the source id is escaped, so the last "::" always
    // separates the folder from the source.
    if (isSourceCredential(type) && workspaceId && sourceId) return [workspaceId, sourceId.replaceAll(':', '%3A')];
    return [NO_SCOPE];
  }
}

/** Returns null if the text is not an account key. */
export function accountToCredentialId(account: string): CredentialId | null {
  const [, type = '', scope = ''] = /^(.*?)::(.+)$/s.exec(account) ?? [];
  if (!isValidCredentialType(type)) return null;
  if (isLlmCredential(type)) return { type, connectionSlug: scope };
  if (type === 'workspace_oauth') return { type, workspaceId: scope };
  const [, workspaceId, sourceId] = /^(.+)::([^:]+)$/s.exec(scope) ?? [];
  if (isSourceCredential(type) && workspaceId && sourceId)
    return { type, workspaceId, sourceId: sourceId.replaceAll('%3A', ':') };
  return scope === NO_SCOPE ? { type } : null;
}
