import { createHash, randomBytes } from 'node:crypto';

/** Returns the verifier and challenge of RFC 7636, for the method "S256". */
export function generatePKCE(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

/** Returns a random value that the provider has to send back unchanged. It has two hexadecimal digits for each byte. */
export function generateState(bytes = 16): string {
  return randomBytes(bytes).toString('hex');
}
