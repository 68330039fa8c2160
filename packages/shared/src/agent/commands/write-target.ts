/**
 * Returns the path that a refused command writes to, or null. Searches only the text, so that it also works for invalid
 * syntax. Use it only for messages, because the permission check needs the parsed command.
 */
export function extractBashWriteTarget(command: string): string | null {
  for (const search of SEARCHES) {
    const target = search.exec(command)?.[1];
    if (target !== undefined && target !== '/dev/null') return target;
  }
  return null;
}

const QUOTED = String.raw`["']([^"']+)["']`;
const ESCAPED = String.raw`\\"(.+?)\\"`;

const SEARCHES = [
  />\s*\\?"([^"]+)"/,
  /(?:\/bin\/)?(?:sh|bash|zsh)\s+(?:-\w+\s+)*["'].*?>\s*([^\s"'\\]+)/,
  />>?\s*([^\s;&"'>|]+)/,
  new RegExp(String.raw`Out-File\s+-(?:File)?Path\s+${QUOTED}`, 'i'),
  new RegExp(String.raw`^(?![\s\S]*Out-File\s+-\w)[\s\S]*?Out-File\s+${QUOTED}`, 'i'),
  new RegExp(String.raw`(?:set|add)-content\s+-Path\s+${QUOTED}`, 'i'),
  new RegExp(String.raw`(?:set|add)-content\s+-Path\s+${ESCAPED}`, 'i'),
  new RegExp(String.raw`Out-File\s+-(?:File)?Path\s+${ESCAPED}`, 'i'),
];
