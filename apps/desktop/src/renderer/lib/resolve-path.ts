const ROOTED = /^(?:[/\\]|~(?:[/\\]|$)|[a-z]:[/\\])/i;

/** Resolves a path relative to `folder`. Returns absolute paths and paths that begin with "~" unchanged. */
export function resolvePath(path: string, folder?: string): string {
  if (!folder || ROOTED.test(path)) return path;
  const separator = /^(?:[a-z]:|\\)\\/i.test(folder) ? '\\' : '/';
  const boundary = separator === '/' ? '/' : /[/\\]/;
  const parts = folder.replace(/[/\\]+$/, '').split(boundary);
  for (const part of path.split(boundary)) {
    if (part === '..' && parts.length > 1) parts.pop();
    else if (!['', '.', '..'].includes(part)) parts.push(part);
  }
  return parts.join(separator) || separator;
}
