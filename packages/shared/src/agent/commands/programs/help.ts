import type { Word } from '../words.ts';

/** The two permission rules that allow any program to print its help. */
export const HELP_PATTERNS: ReadonlySet<string> = new Set(['--help\\b', '-h\\b$']);

// The most words that are allowed between the program and `--help`. For `docker` only one is allowed, because `docker
// run image --help` runs the image.
const SUBCOMMAND_DEPTH = new Map(
  Object.entries({
    git: 1,
    npm: 1,
    pip: 1,
    pip3: 1,
    cargo: 1,
    go: 1,
    docker: 1,
    brew: 1,
    apt: 1,
    systemctl: 1,
    terraform: 1,
    gh: 2,
    kubectl: 2,
    helm: 2,
    az: 2,
    gcloud: 2,
    aws: 2,
  }),
);

// Programs that do not know `--help` and run the commands in their input instead.
const KNOWS_NO_HELP = /^(?:tclsh|wish|expect|osascript|csh|tcsh|rc|es|erl|nslookup)[\d.]*$/i;

/** Allows only `--help`. `-h` is not safe: `shutdown -h` turns the computer off, and `bash -h` runs its input. */
export function objectToHelp(program: string, args: readonly Word[]): string | undefined {
  if (!/^[\w+-]+$/.test(program) || KNOWS_NO_HELP.test(program)) {
    return `\`${program}\` may do more than explain itself, even with \`--help\`. Read its manual page or its files`;
  }
  const subcommands = args.slice(0, -1);
  const isQuestion =
    args.at(-1)?.text === '--help' &&
    subcommands.length <= (SUBCOMMAND_DEPTH.get(program) ?? 0) &&
    subcommands.every(({ text }) => /^[a-z][a-z-]*$/.test(text));
  return isQuestion ? undefined : `Only \`${program} --help\`, with nothing else, is sure to do nothing but explain`;
}
