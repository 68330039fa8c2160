/**
 * Pure helpers for folder paths. Both display forms rest on one check that a path lies in the home
 * directory.
 */
const MAX_RECENT = 25;

export function addRecentDir(recent: readonly string[], path: string): string[] {
  return [path, ...recent.filter((other) => other !== path)].slice(0, MAX_RECENT);
}

export function getFolderName(path: string): string {
  return path.split(/[/\\]/).findLast(Boolean) ?? 'Folder';
}

export function sortByName(paths: readonly string[]): string[] {
  return paths.toSorted((a, b) => getFolderName(a).toLowerCase().localeCompare(getFolderName(b).toLowerCase()));
}

/** Returns a path such as "~/projects/app". */
export function shortenHome(path: string, homeDir: string): string {
  const rest = belowHome(path, homeDir);
  return rest === null ? path : `~${rest}`;
}

/** Returns a text such as "in projects/app". */
export function formatPathForDisplay(path: string, homeDir: string): string {
  const rest = belowHome(path, homeDir);
  // The home directory itself leaves an empty rest, so it is shown as "in /".
  return `in ${rest === null ? path : rest.slice(1) || '/'}`;
}

function belowHome(path: string, homeDir: string): string | null {
  const rest = path.slice(homeDir.length);
  // The rest must be empty or begin with a separator. Otherwise "/home/ab" would count as below
  // "/home/a".
  return homeDir && path.startsWith(homeDir) && /^(?:$|[/\\])/.test(rest) ? rest : null;
}
