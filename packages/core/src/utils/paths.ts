// The main process gets its platform from Node, and a page gets it from the browser.
const host: { process?: { platform: string }; navigator?: { userAgent: string } } = globalThis;
const runsOnWindows = host.process
  ? host.process.platform === 'win32'
  : host.navigator?.userAgent.includes('Windows') === true;

/**
 * Whether the file is the folder itself or inside it. Both paths should be absolute. A relative path is never inside an
 * absolute folder.
 */
export function pathStartsWith(filePath: string, folderPath: string, isWindows = runsOnWindows): boolean {
  const file = normalizePathForComparison(filePath, isWindows);
  const folder = normalizePathForComparison(folderPath, isWindows);
  return file === folder || file.startsWith(folder.endsWith('/') ? folder : `${folder}/`);
}

/** Returns the same text for all spellings of a path. The result is for comparing paths, not for opening files. */
export function normalizePathForComparison(path: string, isWindows = runsOnWindows): string {
  const slashed = path.replaceAll('\\', '/');
  const [root = ''] = /^([a-z]:)?\/+/i.exec(slashed) ?? [];
  const parts: string[] = [];
  for (const part of slashed.slice(root.length).split('/')) {
    if (part === '' || part === '.') continue;
    if (part !== '..') parts.push(part);
    else if (parts.length > 0 && parts.at(-1) !== '..') parts.pop();
    else if (root === '') parts.push(part);
  }
  const normalized = root.replace(/\/+$/, '/') + parts.join('/') || '.';
  return isWindows ? normalized.toLowerCase() : normalized;
}
