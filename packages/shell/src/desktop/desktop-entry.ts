import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

// Linux desktops read an application's name, icon and command from its .desktop file. This module writes such files.

/** Returns the text of a .desktop file with these fields. Escapes the values. */
export function desktopEntry(fields: { Name: string; Exec: string } & Record<string, string>): string {
  const escapes: Record<string, string> = { '\\': '\\\\', '\n': '\\n', '\r': '\\r', '\t': '\\t' };
  const lines = Object.entries({ Type: 'Application', ...fields }).map(
    ([name, value]) => `${name}=${value.replaceAll(/[\\\n\r\t]/g, (character) => escapes[character] ?? '')}\n`,
  );
  return `[Desktop Entry]\n${lines.join('')}`;
}

/** Returns the command as a value for the field `Exec`. The caller may append a placeholder, such as ` %u` for a link. */
export function execValue(command: string[]): string {
  return command
    .map((argument) => {
      const literal = argument.replaceAll('%', '%%');
      // Quotes an argument only where needed. Without a desktop, xdg-open does not remove the quotes, so the program
      // would receive them.
      if (/^[^\s"'\\<>~|&;$*?#()`]+$/.test(literal)) return literal;
      return `"${literal.replaceAll(/["`$\\]/g, '\\$&')}"`;
    })
    .join(' ');
}

/**
 * Returns the folder that the environment variable names. If the variable is not set, returns the folder `usual` in the
 * home folder, such as `~/.config`.
 */
export function userFolder(variable: 'XDG_CONFIG_HOME' | 'XDG_DATA_HOME', usual: string): string {
  const folder = process.env[variable];
  return folder && isAbsolute(folder) ? folder : join(homedir(), usual);
}
