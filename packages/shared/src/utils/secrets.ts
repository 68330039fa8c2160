const SECRETS = /\bsk-[\w.*-]+|(?<=\bBearer )[\w.~+/=-]{16,}|\beyJ[\w-]+\.[\w.-]+|(?<=:\/\/)[^\s/@]+(?=@)/gi;

/** For a text that comes from a program or a provider: some quote the key that they refuse. */
export function withoutSecrets(text: string): string {
  return text.replace(SECRETS, '[REDACTED]');
}
