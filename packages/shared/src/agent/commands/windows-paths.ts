/**
 * Replaces the backslashes in the Windows paths of a bash command by slashes, which Windows accepts too. In bash, the
 * backslashes of `ls C:\Users\me` are escapes and disappear, and the last one in `"C:\Users\me\"` escapes the closing
 * quote.
 */
export function withSlashes(command: string): string {
  // The lines of a here-document are text, so their backslashes must stay.
  if (command.includes('<<')) return command;
  return command.replace(PIECE, (piece) => (WINDOWS_PATH.test(piece) ? piece.replaceAll('\\', '/') : piece));
}

const BEHIND = String.raw`(?=[\s;&|()<>]|$)`;
const PATH = String.raw`(?<![\w\\])[a-z]:(?:\\[^\\\s"'$\x60;&|()<>{}[\]]+)*\\?${BEHIND}`;
const QUOTED_FOLDER = String.raw`"[a-z]:(?:\\[^\\"$\x60\n]+)*\\"${BEHIND}`;

// Also matches every other quoted text as a whole, so that a path inside such a text stays unchanged.
const PIECE = new RegExp(
  [`'[^']*'`, QUOTED_FOLDER, String.raw`"(?:[^"\\]|\\.)*"`, PATH, String.raw`\\.`].join('|'),
  'gis',
);
const WINDOWS_PATH = new RegExp(`^(?:${PATH}|${QUOTED_FOLDER})$`, 'is');
