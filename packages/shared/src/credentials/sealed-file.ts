import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

// The format of the credential file: a header with the salt of the key, then the content, encrypted with AES-256-GCM.
// The numbers are byte offsets, and the sizes stand in parentheses.
//
//   0 magic (8)   8 flags (4)   12 salt (32)   44 reserved (20)   64 IV (12)   76 tag (16)   92 ciphertext

const MAGIC_BYTES = Buffer.from('ZORVA01\0');
const SALT_START = 12;
const SALT_SIZE = 32;
const HEADER_SIZE = 64;
const IV_SIZE = 12;
const AUTH_TAG_SIZE = 16;
const TAG_START = HEADER_SIZE + IV_SIZE;
const CIPHERTEXT_START = TAG_START + AUTH_TAG_SIZE;

export function newSalt(): Buffer {
  return randomBytes(SALT_SIZE);
}

/** Returns null if this is not a credential file. */
export function saltOf(file: Buffer): Buffer | null {
  const isWhole = file.length >= CIPHERTEXT_START && file.subarray(0, MAGIC_BYTES.length).equals(MAGIC_BYTES);
  return isWhole ? file.subarray(SALT_START, SALT_START + SALT_SIZE) : null;
}

export function seal(text: string, key: Buffer, salt: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_SIZE);
  MAGIC_BYTES.copy(header);
  salt.copy(header, SALT_START);
  const iv = randomBytes(IV_SIZE);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([header, iv, cipher.getAuthTag(), ciphertext]);
}

/** Returns null if the file was sealed with another key, or if it was changed afterwards. */
export function unseal(file: Buffer, key: Buffer): string | null {
  const decipher = createDecipheriv('aes-256-gcm', key, file.subarray(HEADER_SIZE, TAG_START));
  decipher.setAuthTag(file.subarray(TAG_START, CIPHERTEXT_START));
  const text = decipher.update(file.subarray(CIPHERTEXT_START));
  try {
    return Buffer.concat([text, decipher.final()]).toString('utf8');
  } catch {
    return null;
  }
}
