import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROGRAM_ID } from '@zorva-agent/shared/branding';

// A release is one folder, which can be anywhere on the disk. It contains a launcher, `runtime/node` and `app/`. This
// layout must never change, because the launcher of an old installation also starts updates that are made years later.

export interface Target {
  platform: string;
  arch: string;
}

export interface Feed {
  /** The address of the web folder that contains the updates. */
  url: string;
  /**
   * The public key for the updates' signatures. It is an Ed25519 key as in a PEM file, but without the lines "BEGIN
   * PUBLIC KEY" and "END PUBLIC KEY".
   */
  publicKey: string;
}

/** The content of `app/release.json`. */
export interface Release extends Target {
  version: string;
  /** The version of `runtime/node`. */
  node: string;
  feed?: Feed;
}

export const VERSION_PATTERN = /^\d+\.\d+\.\d+$/;

export function releasePaths(folder: string, platform: string = process.platform) {
  const ending = platform === 'win32' ? '.exe' : '';
  const app = join(folder, 'app');
  return {
    app,
    launcher: join(folder, PROGRAM_ID + ending),
    node: join(folder, 'runtime', `node${ending}`),
    main: join(app, 'main.js'),
    description: join(app, 'release.json'),
    icon: join(app, 'resources', 'icon.png'),
  };
}

/** Returns null if the folder contains no release, or one that this computer cannot start. */
export function readRelease(folder: string): Release | null {
  const { description, node, main } = releasePaths(folder);
  try {
    const release: Release = JSON.parse(readFileSync(description, 'utf8'));
    const canStart = VERSION_PATTERN.test(release.version) && existsSync(node) && existsSync(main);
    return canStart && isForThisMachine(release) ? release : null;
  } catch {
    return null; // there is no release.json, because this is a checkout or the version was removed
  }
}

export function isForThisMachine({ platform, arch }: Target): boolean {
  return platform === process.platform && arch === process.arch;
}
