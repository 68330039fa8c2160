// The page's information about the operating system. All page code uses this module for it.
const platform = globalThis.navigator?.platform?.toLowerCase() ?? '';

export const isMac = platform.includes('mac');
export const isWindows = platform.startsWith('win');
export const isLinux = platform.includes('linux');
export const PATH_SEP = isWindows ? '\\' : '/';

/** Returns the last part of the path, or an empty string if the path ends with a separator. */
export function getPathBasename(path: string): string {
  return path.slice(path.lastIndexOf(PATH_SEP) + 1);
}
