// All page code gets the operating system from this module.
const platform = globalThis.navigator?.platform?.toLowerCase() ?? '';

export const isMac = platform.includes('mac');
export const isWindows = platform.startsWith('win');
export const isLinux = platform.includes('linux');
export const PATH_SEP = isWindows ? '\\' : '/';

/** Empty if the path ends with a separator. */
export function getPathBasename(path: string): string {
  return path.slice(path.lastIndexOf(PATH_SEP) + 1);
}
