import manifest from '../../package.json' with { type: 'json' };

export const APP_VERSION = manifest.version;

export function getAppVersion(): string {
  return APP_VERSION;
}

/**
 * Returns a positive number if `a` is newer, and a negative one if `b` is newer. Compares only the first three numbers
 * of each version.
 */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [a, b].map((version) => version.split('.').map(Number));
  for (const place of [0, 1, 2]) {
    const difference = (left?.[place] ?? 0) - (right?.[place] ?? 0);
    if (difference !== 0) return difference || 0;
  }
  return 0;
}
