import { createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fileAddress, type Manifest, parsePublicKey } from '../../src/main/updates/manifest.ts';
import type { Feed, Release } from '../../src/main/updates/release.ts';
import { type Environment, hashFile, Refusal, requirePath } from './steps.ts';

export interface Signing {
  /** The address and the public key for updates. They become part of the release. */
  feed?: Feed;
  /** The key that signs the manifest. It never becomes part of the release. */
  privateKey?: KeyObject;
}

/**
 * Reads and checks the settings for signing. Must run before anything is built, because a release with a wrong update
 * feed could never update itself.
 */
export function readSigning(env: Environment): Signing {
  const { TOLVAN_UPDATE_URL: url, TOLVAN_UPDATE_PUBLIC_KEY: publicKey, TOLVAN_UPDATE_PRIVATE_KEY_FILE: keyFile } = env;
  const privateKey = keyFile ? readKey('TOLVAN_UPDATE_PRIVATE_KEY_FILE', () => readPrivateKey(keyFile)) : undefined;
  if (!url && !publicKey) {
    if (!privateKey) return {};
    // Without these settings, existing installations would update to this release and then never find another update.
    throw new Refusal('ERROR: A signed release needs TOLVAN_UPDATE_URL and TOLVAN_UPDATE_PUBLIC_KEY');
  }
  if (!url || !publicKey)
    throw new Refusal('ERROR: Set both TOLVAN_UPDATE_URL and TOLVAN_UPDATE_PUBLIC_KEY, or neither');
  checkAddress('TOLVAN_UPDATE_URL', url);
  // The application adds a file name to this address for each request. A query would be lost then, and requests to an
  // address with a login always fail. So both are refused.
  const { username, password, search, hash } = new URL(url);
  if (username || password || search || hash) {
    throw new Refusal('ERROR: TOLVAN_UPDATE_URL must name a folder, without a login or a query');
  }
  const trusted = readKey('TOLVAN_UPDATE_PUBLIC_KEY', () => parsePublicKey(publicKey));
  if (privateKey && !createPublicKey(privateKey).equals(trusted)) {
    console.log(
      'Warning: This release trusts another key than the one that signs it. That is right only to change keys.',
    );
  }
  return { feed: { url, publicKey }, privateKey };
}

export function checkAddress(variable: string, address: string): void {
  try {
    fileAddress(address, '');
  } catch {
    throw new Refusal(`ERROR: ${variable} must be an https address, or one of this machine`);
  }
}

export async function describeArchive(archive: string, { version, platform, arch }: Release): Promise<Manifest> {
  const { size } = await stat(archive);
  return { version, platform, arch, file: basename(archive), size, sha256: await hashFile(archive, 'sha256', 'hex') };
}

function readPrivateKey(file: string): KeyObject {
  return createPrivateKey(readFileSync(requirePath(file, 'Private key')));
}

function readKey(variable: string, read: () => KeyObject): KeyObject {
  try {
    const key = read();
    if (key.asymmetricKeyType === 'ed25519') return key;
  } catch (error) {
    if (error instanceof Refusal) throw error;
  }
  throw new Refusal(`ERROR: ${variable} is no Ed25519 key\nRun with --help for usage`);
}
