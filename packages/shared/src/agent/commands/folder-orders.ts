import { readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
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
    // Programs that hand over to the project's own copy of them, or load its extensions.
    'node_modules|\\.pnp\\..*|rust-toolchain(?:\\.toml)?|\\.(?:hg|sl|jj)|.*\\.bazel|WORKSPACE',
  ].join('|')})$`,
  'i',
);
const EXPLAINS_ITSELF_ALONE =
  /^(?:git|gh|docker|kubectl|helm|go|pip3?|python3?|node|ruby|rg|fd|jq|curl|tar|make|ls|cat|grep|find|sed|awk|sort|diff)$/;

/** Files that many projects have, and that start something only when they say so. */
const ORDER_TEXTS = [
  // Version managers take a path for a version, and run what lies there.
  {
    command:
      /^(?:node|p?npm|yarn|bun|python3?|pip3?|ruby|gem|bundle|go|rustc|cargo|java|dotnet|php|composer|perl) |--help$/,
    file: '.tool-versions',
    text: /path:/,
  },
  // The project chooses a newer Yarn, which lacks these commands: it runs the project's script of that name.
  { command: /^yarn (?:list|outdated|audit)\b/, file: 'package.json', text: /packageManager|volta|\\u00[4-7]/ },
];
const MAX_TEXT_SIZE = 1_000_000;

/** Who allows `npm run lint` by a rule of their own means to run the project's code. */
const ONLY_LOOKS =
  /^(?:-.*|ls|list|view|info|show|outdated|audit|search|explain|why|config|licenses|tree|metadata|pkgid|verify-project|version|freeze|dependency|environment|mod|pm)$/s;

/** The folders after a simple command. */
export function foldersAfter([program, target, ...rest]: readonly Word[], folders: Folders): Folders {
  if (program?.text !== 'cd' || !folders) return folders;
  if (!target) return [...folders, homedir()];
  // `-` and `~name` are folders that only the shell knows.
  if (rest.length > 0 || !target.isExact || /^(?:-|~[^/])/.test(target.text) || folders.length > MAX_FOLDERS)
    return null;
  const paths = [target.text, target.text.replace(/^~/, homedir())];
  return [...new Set([...folders, ...folders.flatMap((folder) => paths.flatMap((path) => reachedBy(path, folder)))])];
}

/** The shell takes `link/../x` for `x`. Where there is none, it follows the link and goes up from there. */
function reachedBy(path: string, folder: string): string[] {
  return [resolve(folder, path), realPathOf(isAbsolute(path) ? path : `${folder}/${path}`)];
}

/** What speaks against running a reading command in these folders. */
export function objectToFolders(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = program.replace(/^.*\//s, '').toLowerCase();
  const isHelp = args.at(-1)?.text === '--help';
  if (!isHelp && !ONLY_LOOKS.test(args[0]?.text ?? '')) return undefined;
  const orders = ORDER_FILES.get(name) ?? (isHelp && !EXPLAINS_ITSELF_ALONE.test(name) ? LOADED_FOR_HELP : undefined);
  const command = [name, ...args.map(({ text }) => text)].join(' ');
  const texts = ORDER_TEXTS.filter((row) => row.command.test(command));
  if (!folders) {
    return orders && `\`${program}\` takes orders from files of the folder where it runs. Name that folder plainly`;
  }
  if (!orders && texts.length === 0) return undefined;
  const file = folders
    .flatMap(withFoldersAbove)
    .flatMap((folder) => [
      ...(orders ? listFiles(folder).filter((name) => orders.test(name)) : []).map((name) => join(folder, name)),
      ...texts.filter(({ file, text }) => maySay(join(folder, file), text)).map(({ file }) => join(folder, file)),
    ])
    .at(0);
  return file && `\`${program}\` may run what \`${file}\` names. Read the project's files instead`;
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
    return realpathSync.native(folder);
  } catch {
    return resolve(folder); // no command runs there
  }
}

function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // missing, or closed to the user
  }
}

function maySay(file: string, text: RegExp): boolean {
  try {
    const entry = statSync(file);
    return entry.isFile() && (entry.size > MAX_TEXT_SIZE || text.test(readFileSync(file, 'utf8')));
  } catch {
    return false; // missing, or closed to the program too
  }
}
