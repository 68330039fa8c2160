import type { CredentialHealthIssueType } from '@zorva-agent/core';

/** The messages that the user sees if stored credentials cannot be used. */
export const CREDENTIAL_ISSUES: Record<CredentialHealthIssueType, string> = {
  file_corrupted: '認証情報ファイルが破損しています。再認証してください。',
  decryption_failed: '別端末の認証情報が検出されました。この端末で再認証してください。',
  no_default_credentials: '既定接続の認証情報が見つかりません。',
};

export const CREDENTIAL_ISSUE_TITLE = '認証情報の問題を検出しました';
