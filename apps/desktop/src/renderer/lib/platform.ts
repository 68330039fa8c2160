// The one place where page code asks which system it runs on.
const platform = globalThis.navigator?.platform?.toLowerCase() ?? '';

export const isMac = platform.includes('mac');
export const isWindows = platform.startsWith('win');
export const isLinux = platform.includes('linux');
export const PATH_SEP = isWindows ? '\\' : '/';

/** Empty for a path that ends with the separator. */
export function getPathBasename(path: string): string {
  return path.slice(path.lastIndexOf(PATH_SEP) + 1);
}
