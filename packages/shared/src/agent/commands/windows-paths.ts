/**
 * A bash command with the slashes that Windows takes, too. To bash the backslashes in `ls C:\Users\me` are escapes, which
 * vanish, and the last one in `"C:\Users\me\"` keeps the quotes open.
 */
export function withSlashes(command: string): string {
  // The lines of a here-document are text.
  if (command.includes('<<')) return command;
  return command.replace(PIECE, (piece) => (WINDOWS_PATH.test(piece) ? piece.replaceAll('\\', '/') : piece));
}

const BEHIND = String.raw`(?=[\s;&|()<>]|$)`;
const PATH = String.raw`(?<![\w\\])[a-z]:(?:\\[^\\\s"'$\x60;&|()<>{}[\]]+)*\\?${BEHIND}`;
const QUOTED_FOLDER = String.raw`"[a-z]:(?:\\[^\\"$\x60\n]+)*\\"${BEHIND}`;

// Any other text in quotes is a piece that stays as it is.
const PIECE = new RegExp(
  [`'[^']*'`, QUOTED_FOLDER, String.raw`"(?:[^"\\]|\\.)*"`, PATH, String.raw`\\.`].join('|'),
  'gis',
);
const WINDOWS_PATH = new RegExp(`^(?:${PATH}|${QUOTED_FOLDER})$`, 'is');
