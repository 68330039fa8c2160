import { createPublicKey, type KeyObject, sign, verify } from 'node:crypto';
import { z } from 'zod';
import { isLoopback } from '@zorva-agent/shared/auth';
import { type Target, VERSION_PATTERN } from './release.ts';

// A feed has one manifest for each platform and processor. The manifest names the newest archive, and contains a
// signature of its own content.

const manifestSchema = z.object({
  version: z.string().regex(VERSION_PATTERN),
  platform: z.string(),
  arch: z.string(),
  /** The archive's name. The archive is in the manifest's folder. */
  file: z.string().regex(/^\w[\w.-]*$/),
  size: z.int().positive(),
  sha256: z.string().regex(/^[\da-f]{64}$/),
});
const signedSchema = manifestSchema.extend({ signature: z.string().optional() });

export type Manifest = z.infer<typeof manifestSchema>;

export function manifestName({ platform, arch }: Target): string {
  return `manifest-${platform}-${arch}.json`;
}

/** Without a key, the manifest has no signature, and no installation accepts it. */
export function formatManifest(manifest: Manifest, privateKey?: KeyObject): string {
  const signature = privateKey && sign(null, signedBytes(manifest), privateKey).toString('base64');
  return `${JSON.stringify({ ...manifest, signature }, null, 2)}\n`;
}

/** Fails unless the manifest was signed with the private key that belongs to `publicKey`. */
export function parseManifest(text: string, publicKey: string): Manifest {
  const { signature, ...manifest } = parseShape(text);
  if (!signature) throw new Error('アップデートに署名がないため、使用できません。');
  if (!verify(null, signedBytes(manifest), parsePublicKey(publicKey), Buffer.from(signature, 'base64'))) {
    throw new Error('アップデートの署名が正しくないため、使用できません。');
  }
  return manifest;
}

export function parsePublicKey(text: string): KeyObject {
  return createPublicKey({ key: Buffer.from(text, 'base64'), format: 'der', type: 'spki' });
}

/** The address of a file in a web folder. Fails for an address without encryption, except on this machine. */
export function fileAddress(folder: string, name: string): URL {
  const url = new URL(name, folder.endsWith('/') ? folder : `${folder}/`);
  if (url.protocol === 'https:' || (url.protocol === 'http:' && isLoopback(url))) return url;
  throw new Error(`アップデートの配信元が https のアドレスではありません（${url.protocol}//${url.host}）。`);
}

function parseShape(text: string) {
  try {
    return signedSchema.parse(JSON.parse(text));
  } catch (cause) {
    throw new Error('アップデートの情報を読み取れません。', { cause });
  }
}

function signedBytes({ version, platform, arch, file, size, sha256 }: Manifest): Buffer {
  return Buffer.from(JSON.stringify([version, platform, arch, file, size, sha256]));
}
