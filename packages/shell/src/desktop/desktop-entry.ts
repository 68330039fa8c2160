import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

// Desktops on Linux know applications from .desktop files. Here are the rules for what stands in them and where they are.

/** The text of an application's file. The values are given as they are meant, and escaped here. */
export function desktopEntry(fields: { Name: string; Exec: string } & Record<string, string>): string {
  const escapes: Record<string, string> = { '\\': '\\\\', '\n': '\\n', '\r': '\\r', '\t': '\\t' };
  const lines = Object.entries({ Type: 'Application', ...fields }).map(
    ([name, value]) => `${name}=${value.replaceAll(/[\\\n\r\t]/g, (character) => escapes[character] ?? '')}\n`,
  );
  return `[Desktop Entry]\n${lines.join('')}`;
}

/** A program and its arguments as the value of `Exec`. A placeholder may follow, such as ` %u` for a link. */
export function execValue(command: string[]): string {
  return command
    .map((argument) => {
      const literal = argument.replaceAll('%', '%%');
      // Quotes only where they are needed: a bare xdg-open would pass them on as a part of the argument.
      if (/^[^\s"'\\<>~|&;$*?#()`]+$/.test(literal)) return literal;
      return `"${literal.replaceAll(/["`$\\]/g, '\\$&')}"`;
    })
    .join(' ');
}

/** The user's folder that the variable names, else the usual one below the home folder. */
export function userFolder(variable: 'XDG_CONFIG_HOME' | 'XDG_DATA_HOME', usual: string): string {
  const folder = process.env[variable];
  return folder && isAbsolute(folder) ? folder : join(homedir(), usual);
}
