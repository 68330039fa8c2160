import { createPublicKey, type KeyObject, sign, verify } from 'node:crypto';
import { isLoopback } from '@zorva-agent/shared/utils';
import { z } from 'zod';
import { type Target, VERSION_PATTERN } from './release.ts';

// A feed is a web folder with updates. It contains a manifest for each platform and processor. The manifest names the
// newest archive, and is signed.

const manifestSchema = z.object({
  version: z.string().regex(VERSION_PATTERN),
  platform: z.string(),
  arch: z.string(),
  /** The name of the archive, which is in the same web folder as the manifest. */
  file: z.string().regex(/^\w[\w.-]*$/),
  size: z.int().positive(),
  sha256: z.string().regex(/^[\da-f]{64}$/),
});
const signedSchema = manifestSchema.extend({ signature: z.string().optional() });

export type Manifest = z.infer<typeof manifestSchema>;

export function manifestName({ platform, arch }: Target): string {
  return `manifest-${platform}-${arch}.json`;
}

/** Returns the text of a manifest. Without a private key it is not signed, and no installation accepts it. */
export function formatManifest(manifest: Manifest, privateKey?: KeyObject): string {
  const signature = privateKey && sign(null, signedBytes(manifest), privateKey).toString('base64');
  return `${JSON.stringify({ ...manifest, signature }, null, 2)}\n`;
}

/** Reads a manifest. Fails if it was not signed with the private key that belongs to `publicKey`. */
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

/**
 * Returns the address of a file in a web folder. Fails if the address is not encrypted, unless it leads to this
 * computer.
 */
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
