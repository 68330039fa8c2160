import { createHash, randomBytes } from 'node:crypto';

/** The pair of RFC 7636, for the method "S256". */
export function generatePKCE(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

/** What a provider has to send back unchanged: twice as many hexadecimal digits as `bytes`. */
export function generateState(bytes = 16): string {
  return randomBytes(bytes).toString('hex');
}
