import type { Word } from '../words.ts';

/** The two permission rules that allow any program to print its help. */
export const HELP_PATTERNS: ReadonlySet<string> = new Set(['--help\\b', '-h\\b$']);

// The programs whose subcommands may stand before `--help`. Only few accept two, because `docker run image --help` runs
// the image.
const ONE_SUBCOMMAND = /^(?:git|npm|pip3?|cargo|go|docker|brew|apt|systemctl|terraform)$/;
const TWO_SUBCOMMANDS = /^(?:gh|kubectl|helm|az|gcloud|aws)$/;

// Programs that do not know `--help` and run the commands in their input instead.
const KNOWS_NO_HELP = /^(?:tclsh|wish|expect|osascript|csh|tcsh|rc|es|erl|nslookup)[\d.]*$/i;

/** Allows only `--help`. `-h` is not safe: `shutdown -h` turns the computer off, and `bash -h` runs its input. */
export function objectToHelp(program: string, args: readonly Word[]): string | undefined {
  if (!/^[\w+-]+$/.test(program) || KNOWS_NO_HELP.test(program)) {
    return `\`${program}\` may do more than explain itself, even with \`--help\`. Read its manual page or its files`;
  }
  const subcommands = args.slice(0, -1);
  const maxDepth = TWO_SUBCOMMANDS.test(program) ? 2 : Number(ONE_SUBCOMMAND.test(program));
  const isQuestion =
    args.at(-1)?.text === '--help' &&
    subcommands.length <= maxDepth &&
    subcommands.every(({ text }) => /^[a-z][a-z-]*$/.test(text));
  return isQuestion ? undefined : `Only \`${program} --help\`, with nothing else, is sure to do nothing but explain`;
}
