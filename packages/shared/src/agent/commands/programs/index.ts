import type { Word } from '../words.ts';
import { ruleOfCmdlet } from './cmdlets.ts';
import { fileRules } from './files.ts';
import { gitRule } from './git.ts';
import { HELPERS } from './helpers.ts';
import { packageRules } from './packages.ts';
import type { Rule } from './rules.ts';
import { serviceRules } from './services.ts';

export { remotesByName, skipGitSwitches } from './git.ts';
export * from './helpers.ts';
export * from './help.ts';

const shortName: Rule = () => 'A short name can stand for something else here, like `git commit`. Use the full one';

const rules = new Map<string, Rule>(
  Object.entries({
    ...fileRules,
    ...packageRules,
    ...serviceRules,
    git: gitRule,
    python: readingPython,
    python3: readingPython,
  }),
);
for (const name of ['gc', 'gcm', 'gci', 'gps', 'gsv']) rules.set(name, shortName);

/**
 * Checks for a program that reads no other files in the current folder when it prints its help or version. This is true
 * for every program that has a row here. The name must be in lower case.
 */
export const explainsItself = (name: string) => rules.has(name) || HELPERS.has(name) || OTHER_PROGRAMS.has(name);

export function asksVersion(program: string, args: readonly Word[]): boolean {
  return args.length === 1 && args[0]?.text === '--version' && explainsItself(program);
}

const OTHER_PROGRAMS = new Set(
  [
    'rustc rustdoc dotnet podman helm terraform aws gcloud systemctl journalctl brew apt apt-get dpkg node deno ruby',
    'perl java javac gcc g++ clang make cmake ninja ls cat head tail locate grep awk gawk cut tr wc tee xargs column',
    'split stat du df touch mkdir rmdir rm cp mv ln chmod chown env printenv echo printf timeout whoami id uname',
    'uptime free top kill pkill tar zip unzip gzip gunzip bzip2 xz zstd jq patch curl wget ssh scp sftp rsync ping',
    'dig host netstat lsof openssl gpg ffmpeg ffprobe convert magick identify pandoc sqlite3 psql',
    'mysql redis-cli uv uvx ruff rustup tsc ollama tmux vim nvim nano',
  ].flatMap((names) => names.split(' ')),
);

const ANSWERS_VERSION = /^(?:node|npm|yarn|pnpm|bun|python3?|ruby|rustc|cargo|java|dotnet|php|perl)$/;

/**
 * Returns a reason to refuse a command that a permission rule allows. With certain arguments, a program that normally
 * only reads can write files or run other programs.
 */
export function objectToArguments(program: string, args: readonly Word[]): string | undefined {
  const name = program.replace(/^.*\//s, '').toLowerCase();
  if (ANSWERS_VERSION.test(name) && /^(?:--?version|-[vV])$/.test(args[0]?.text ?? '')) {
    return args.length === 1 ? undefined : 'Ask for the version with nothing behind it';
  }
  return (rules.get(name) ?? ruleOfCmdlet(name))?.(args);
}

function readingPython([first, module]: readonly Word[]): string | undefined {
  return first?.text === '-m' && module?.text === 'json.tool'
    ? "It loads files of the folder that are named like Python's own modules. Write `python -I -m json.tool`"
    : undefined;
}
