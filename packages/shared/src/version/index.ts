import manifest from '../../package.json' with { type: 'json' };

export const APP_VERSION = manifest.version;

export function getAppVersion(): string {
  return APP_VERSION;
}
