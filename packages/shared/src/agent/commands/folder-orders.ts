import { readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import type { Word } from './words.ts';

// Some programs that only read take orders from files of the folder in which they run, or of one above it, and run what
// these name. A cloned folder may be a stranger's.

/** Where a command may be run: a `cd` before it may have failed, or stood in a subshell. Null when nobody can say. */
export type Folders = readonly string[] | null;

const MAX_FOLDERS = 64;

const PACKAGE_MANAGER = /^\.(?:npmrc|yarnrc(?:\.yml)?|corepack\.env|pnpmfile\..*)$|^pnpm-workspace\.yaml$/i;
const RUST = /^(?:\.cargo|rust-toolchain(?:\.toml)?)$/i;

const ORDER_FILES = new Map(
  Object.entries({
    npm: PACKAGE_MANAGER,
    yarn: PACKAGE_MANAGER,
    pnpm: PACKAGE_MANAGER,
    cargo: RUST,
    rustc: RUST,
    dotnet: /^global\.json$/i,
    bundle: /^(?:Gemfile|gems\.rb|\.bundle)$/i,
    composer: /^composer\.json$/i,
  }),
);

/** Build and test tools load these even to print their help, which may list the project's own tasks. */
const LOADED_FOR_HELP = new RegExp(
  `^(?:${[
    '.*\\.(?:py|rb|exs|clj|sbt|gradle(?:\\.kts)?)|pyproject\\.toml|(?:tox|pytest)\\.ini|setup\\.cfg',
    '(?:Gem|Rake|Vagrant|Grunt|Gulp|Jake)file(?:\\..*)?|\\.mvn|\\.(?:mocharc|npmrc|yarnrc).*|composer\\.json',
  ].join('|')})$`,
  'i',
);
const EXPLAINS_ITSELF_ALONE =
  /^(?:git|gh|docker|kubectl|helm|go|pip3?|python3?|node|ruby|rg|fd|jq|curl|tar|make|ls|cat|grep|find|sed|awk|sort|diff)$/;

/** Who allows `npm run lint` by a rule of their own means to run the project's code. */
const ONLY_LOOKS =
  /^(?:-.*|ls|list|view|info|show|outdated|audit|search|explain|why|config|licenses|tree|metadata|pkgid|verify-project)$/s;

/** The folders after a simple command. */
export function foldersAfter([program, target, ...rest]: readonly Word[], folders: Folders): Folders {
  if (program?.text !== 'cd' || !folders) return folders;
  if (!target) return [...folders, homedir()];
  // `-` and `~name` are folders that only the shell knows.
  if (rest.length > 0 || !target.isExact || /^(?:-|~[^/])/.test(target.text) || folders.length > MAX_FOLDERS)
    return null;
  const paths = [target.text, target.text.replace(/^~/, homedir())];
  return [...new Set([...folders, ...folders.flatMap((folder) => paths.map((path) => resolve(folder, path)))])];
}

/** What speaks against running a reading command in these folders. */
export function objectToFolders(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = program.replace(/^.*\//s, '').toLowerCase();
  const isHelp = args.at(-1)?.text === '--help';
  if (!isHelp && !ONLY_LOOKS.test(args[0]?.text ?? '')) return undefined;
  const orders = ORDER_FILES.get(name) ?? (isHelp && !EXPLAINS_ITSELF_ALONE.test(name) ? LOADED_FOR_HELP : undefined);
  if (!orders) return undefined;
  if (!folders) return `\`${program}\` takes orders from files of the folder where it runs. Name that folder plainly`;
  const file = folders
    .flatMap(withFoldersAbove)
    .flatMap(listFiles)
    .find(({ name }) => orders.test(name));
  return (
    file && `\`${program}\` may run what \`${join(file.folder, file.name)}\` names. Read the project's files instead`
  );
}

/** Up to the home folder: what lies there and above is the user's own. */
function withFoldersAbove(start: string): string[] {
  const folders: string[] = [];
  for (let folder of new Set([start, realPathOf(start)])) {
    for (; folder !== dirname(folder) && !pathStartsWith(homedir(), folder); folder = dirname(folder))
      folders.push(folder);
  }
  return folders;
}

function realPathOf(folder: string): string {
  try {
    return realpathSync(folder);
  } catch {
    return folder; // no command runs there
  }
}

function listFiles(folder: string): { folder: string; name: string }[] {
  try {
    return readdirSync(folder).map((name) => ({ folder, name }));
  } catch {
    return []; // missing, or closed to the user
  }
}
