import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

// Linux desktops know applications by their .desktop files. This module knows their format and their folders.

/** Returns the text of an application's .desktop file. Escapes the values. */
export function desktopEntry(fields: { Name: string; Exec: string } & Record<string, string>): string {
  const escapes: Record<string, string> = { '\\': '\\\\', '\n': '\\n', '\r': '\\r', '\t': '\\t' };
  const lines = Object.entries({ Type: 'Application', ...fields }).map(
    ([name, value]) => `${name}=${value.replaceAll(/[\\\n\r\t]/g, (character) => escapes[character] ?? '')}\n`,
  );
  return `[Desktop Entry]\n${lines.join('')}`;
}

/** Returns the value of `Exec` for a command. The caller may append a placeholder, such as ` %u` for a link. */
export function execValue(command: string[]): string {
  return command
    .map((argument) => {
      const literal = argument.replaceAll('%', '%%');
      // Quotes only where needed, because xdg-open without a desktop passes them on as a part of the argument.
      if (/^[^\s"'\\<>~|&;$*?#()`]+$/.test(literal)) return literal;
      return `"${literal.replaceAll(/["`$\\]/g, '\\$&')}"`;
    })
    .join(' ');
}

/** Returns the folder that the variable names, or else the usual one below the home folder. */
export function userFolder(variable: 'XDG_CONFIG_HOME' | 'XDG_DATA_HOME', usual: string): string {
  const folder = process.env[variable];
  return folder && isAbsolute(folder) ? folder : join(homedir(), usual);
}
