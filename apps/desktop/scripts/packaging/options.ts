import { existsSync, readFileSync } from 'node:fs';
import { parseEnv } from 'node:util';
import { PLATFORMS, type Platform } from './platforms.ts';
import { type Environment, Refusal } from './steps.ts';

export const USAGE = `Usage: npm run release -- [linux|mac|win] [x64|arm64] [--upload] [--latest] [--script]

  linux, mac, win   The platform; by default this one
  x64, arm64        The processor; by default arm64 for mac, otherwise x64
  --upload          Upload the artefacts to the release store
  --latest          Also make this the release that installations update to (needs --upload)
  --script          Also upload the installation script (needs --upload)
  -h, --help        Show this text

Variables, from the environment or from .env:
  TOLVAN_UPDATE_URL               The feed: the web folder in which the store's files can be read
  TOLVAN_UPDATE_PRIVATE_KEY_FILE  Signs the manifest. Make it once: openssl genpkey -algorithm ed25519 -out FILE
  TOLVAN_UPDATE_PUBLIC_KEY        What installations trust: the middle line of openssl pkey -in FILE -pubout
  S3_VERSIONS_BUCKET_ENDPOINT, S3_VERSIONS_BUCKET_ACCESS_KEY_ID, S3_VERSIONS_BUCKET_SECRET_ACCESS_KEY
                                  The store: the address of its bucket, and its credentials
  APPLE_SIGNING_IDENTITY          Signs the application, on macOS
  APPLE_KEYCHAIN_PROFILE          Notarizes it. Make it once: xcrun notarytool store-credentials PROFILE
  TOLVAN_RELEASE_DIR              Where the artefacts go; by default apps/desktop/release
  TOLVAN_RELEASE_COMPRESSION      From 0 to 9; by default 6
The sign-in settings (GOOGLE_OAUTH_CLIENT_ID and its like) are built in. No other variable is.`;

export interface Options {
  platform: Platform;
  arch: string;
  upload: boolean;
  latest: boolean;
  script: boolean;
}

/** Returns null if the arguments ask for the usage text. */
export function parseOptions(args: string[]): Options | null {
  let platform = PLATFORMS.find(({ id }) => id === process.platform);
  let arch: string | undefined;
  for (const argument of args) {
    const named = PLATFORMS.find(({ word }) => word === argument);
    if (argument === '-h' || argument === '--help') return null;
    if (named) platform = named;
    else if (argument === 'x64' || argument === 'arm64') arch = argument;
    else if (!['--upload', '--latest', '--script'].includes(argument)) {
      throw new Refusal(`Unknown option: ${argument}\nRun with --help for usage`);
    }
  }
  if (!platform) throw new Refusal('ERROR: Name a platform: linux, mac or win');
  arch ??= platform.architectures[0];
  if (!platform.architectures.includes(arch))
    throw new Refusal(`ERROR: There is no ${arch} release for ${platform.word}`);
  const upload = args.includes('--upload');
  const script = upload && args.includes('--script');
  if (script && platform.id === 'win32') throw new Refusal('ERROR: There is no installation script for win');
  return { platform, arch, upload, latest: upload && args.includes('--latest'), script };
}

/**
 * Returns the variables of this process and those of the file. Does not add the file's variables to `process.env`,
 * because the bundlers and all other tools could then read them.
 */
export function loadEnvironment(file: string): Environment {
  return { ...(existsSync(file) ? parseEnv(readFileSync(file, 'utf8')) : {}), ...process.env };
}
