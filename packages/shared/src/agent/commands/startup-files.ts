import { readdirSync, readFileSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { parse as parseToml } from 'smol-toml';
import { parse as parseYaml } from 'yaml';
import * as z from 'zod';
import { isSecretExpansion } from './environment-reads.ts';
import { withFoldersAbove, type Folders } from './folders.ts';
import { objectToRemotes } from './git-repository.ts';
import { ruleOfCmdlet } from './programs/cmdlets.ts';
import { explainsItself } from './programs/index.ts';
import type { Word } from './words.ts';

/**
 * A file in the folder of a command, or in a folder above it, that can make the command run code or show a key, even if
 * the command only prints information. For example, `yarn list` runs the program that `.yarnrc.yml` names. This is
 * dangerous because the folder may be a clone of a stranger's project.
 */
interface StartupFile {
  /** Matches the commands that read the file. */
  command: RegExp;
  /** Matches the name of the file or folder. */
  name: RegExp;
  /** Checks whether a file with this text can make the command run something. If absent, every such file can. */
  runs?: (text: string) => boolean;
}

// The functions for `runs` must be fast for every text, because they block the application.

/** For files that run something only if they contain a certain text. */
const says = (pattern: RegExp) => (text: string) => pattern.test(text);

/** For files in which every line must be known to run nothing. */
const saysOtherThan = (line: RegExp) => (text: string) =>
  !text.split(/[\r\n]+/).every((each) => line.test(each.trim()));

/** For files that must be parsed. Another content, or a text that takes seconds to parse, counts as harmful. */
const parsed =
  (check: (text: string) => boolean, maxLength = 100_000) =>
  (text: string) => {
    try {
      return text.length > maxLength || check(text);
    } catch {
      return true;
    }
  };

/** For files in which every setting must be known to run nothing, such as `alias` or `build.jobs`. */
const setsOtherThan = (settings: string, parse: (text: string) => unknown) =>
  parsed((text) =>
    Object.entries(parse(text) ?? {}).some(([name, value]) => {
      const isKnown = (path: string) => settings.split(' ').includes(path);
      const inner = Object.keys(Object(value));
      return !isKnown(name) && (inner.length === 0 || !inner.every((each) => isKnown(`${name}.${each}`)));
    }),
  );

/**
 * Checks whether an error message of Docker Compose could show a secret variable. Compose quotes names and numbers, such
 * as the name of a missing service, but not the texts that it only passes on to a container.
 */
const quotesSecrets = parsed((text) => {
  const isPassedOn = (key: string) => /^(?:environment|command|entrypoint|labels|test|args)$/.test(key);
  const quoted = JSON.stringify(parseYaml(text), (key, value: unknown) => (isPassedOn(key) ? null : value));
  return (quoted.match(/\$\{?\w+/g) ?? []).some(isSecretExpansion);
});

const composerLockSchema = z.object({ 'plugin-api-version': z.string().regex(/^(?:2\.(?:[2-9]|\d\d)|[3-9])/) });

const isFromOldComposer = parsed((text) => !composerLockSchema.safeParse(JSON.parse(text)).success, Infinity);

/** In bytes. A larger file counts as one that runs something. Lock files can have several megabytes. */
const MAX_TEXT_SIZE = 20_000_000;

/** Programs that come with every system, so that no version manager chooses them. */
const OF_THE_SYSTEM = 'cat|cd|echo|find|grep|head|ls|pwd|tail|test|wc|true|false|:|\\[|\\$\\S*';

/** Files that are checked before every use of a program. */
const STARTUP_FILES: readonly StartupFile[] = [
  {
    // Version managers accept a path instead of a version, and run the program at that path. They can manage any
    // program, for example `jq`.
    command: new RegExp(`^(?!(?:${OF_THE_SYSTEM})(?: |$))`),
    name: /^(?:\.(?:tool-versions|nvmrc|sdkmanrc|[\w-]+-version)|rust-toolchain(?:\.toml)?)$/i,
    runs: says(/path|\.\.[\\/]|^[ \t]*[\\/]|\\u/im),
  },
  {
    command: /^docker[- ]compose (?:ps|logs|images|top)\b/,
    name: /^(?:docker-)?compose\b.*\.ya?ml$/i,
    runs: quotesSecrets,
  },
  // With `--files-from`, ack prints the lines of any file in its error messages.
  { command: /^ack /, name: /^[._]ackrc$/i, runs: saysOtherThan(/^(?:#.*|--(?:ignore|type)-\w+[= ].*)?$/) },
];

const NPM_SETTINGS =
  'save-exact|save-prefix|engine-strict|fund|audit-level|legacy-peer-deps|strict-peer-dependencies|auto-install-peers|' +
  'hoist|shamefully-hoist|(?:public-)?hoist-pattern\\[\\]|node-linker|loglevel|progress|update-notifier';

const PNPM_SETTINGS =
  'packages catalog catalogs overrides onlyBuiltDependencies ignoredBuiltDependencies neverBuiltDependencies ' +
  'autoInstallPeers strictPeerDependencies nodeLinker hoist shamefullyHoist saveExact linkWorkspacePackages';

// The parts of a Gemfile that only name gems of the usual server. A gem in a folder or repository brings code with it.
const RUBY_TEXT = String.raw`(?:'[^'\\]*'|"[^"\\#]*")`;
const RUBY_VALUE = String.raw`(?:${RUBY_TEXT}|:\w+|true|false|%[iw]\[[\w\s]*\]|\[[\w\s:,'"]*\])`;
const GEM_OPTION = String.raw`(?:(?:require|groups?|platforms?):|:(?:require|groups?|platforms?)\s*=>)\s*${RUBY_VALUE}`;
const GEMFILE_LINE = [
  String.raw`source\s*\(?["']https://rubygems\.org/?["']\)?`,
  // Bundler quotes the text of any other file in its error message.
  String.raw`ruby\s+(?:${RUBY_TEXT}|file:\s*["']\.(?:ruby-version|tool-versions)["'])`,
  String.raw`gem\s+${RUBY_TEXT}(?:\s*,\s*(?:${RUBY_TEXT}|${GEM_OPTION}))*`,
  String.raw`group\s+:\w+(?:\s*,\s*:\w+)*\s+do|end`,
].join('|');

/** Files that are checked before a program prints its help or runs a subcommand that only reads. */
const PROJECT_FILES: readonly StartupFile[] = [
  {
    command: /^npm (?!audit)/,
    name: /^\.npmrc$/i,
    runs: saysOtherThan(new RegExp(`^(?:[#;].*|(?:${NPM_SETTINGS}|(?:@[\\w-]+:)?registry)\\s*=[^$]*)?$`)),
  },
  {
    // The registry can make these commands run code. For example, it can answer `npm audit` with the address of a
    // repository, and it can give pnpm another version of pnpm.
    command: /^(?:npm audit|yarn|pnpm)/,
    name: /^\.npmrc$/i,
    runs: saysOtherThan(new RegExp(`^(?:[#;].*|(?:${NPM_SETTINGS})\\s*=[^$]*)?$`)),
  },
  { command: /^(?:npm|yarn|pnpm) /, name: /^\.corepack\.env$/i },
  {
    // If a package has a vulnerable dependency, `npm audit` looks up that package by its name. If the name is the
    // address of a repository, npm runs the scripts that build the package.
    command: /^npm audit/,
    name: /^(?:package-lock|npm-shrinkwrap)\.json$/i,
    runs: says(/\\u|"name"\s*:\s*"(?!(?:@[\w.~-]+\/)?[\w.~-]+")|"[^":]*:[^"]*"\s*:\s*\{/),
  },
  { command: /^yarn /, name: /^\.yarnrc(?:\.yml)?$/i },
  // If the project requires a newer Yarn, these subcommands no longer exist. Yarn then runs the project's scripts with
  // these names.
  {
    command: /^yarn (?:list|outdated|audit)/,
    name: /^package\.json$/i,
    runs: says(/packageManager|volta|\\u00[4-7]/),
  },
  {
    // If the lock file lacks a dependency from a git repository, Yarn contacts this repository. If its address is a
    // folder, git runs programs from the configuration there.
    command: /^yarn (?:list|why|audit)/,
    name: /^(?:package\.json|yarn\.lock)$/i,
    runs: says(/git\+(?!https?:|ssh:)/i),
  },
  // pnpm loads the hooks of the packages that `configDependencies` lists.
  { command: /^pnpm /, name: /^package\.json$/i, runs: says(/configDependencies|\\u00[4-7]/) },
  { command: /^pnpm /, name: /^pnpm-workspace\.yaml$/i, runs: setsOtherThan(PNPM_SETTINGS, parseYaml) },
  { command: /^pnpm /, name: /^(?:\.pnpmfile\..*|package\.(?:json5|yaml))$/i },
  // Only these subcommands start the compiler or a program that signs in.
  {
    command: /^cargo (?:tree|search|metadata(?!.* --no-deps(?: |$)))(?!.* --help$)/,
    name: /^\.cargo$/i,
    runs: setsOtherThan('alias profile term build.target-dir build.jobs build.incremental net.retry', parseToml),
  },
  { command: /^dotnet /, name: /^global\.json$/i, runs: says(/paths|\\u/i) },
  {
    command: /^bundle /,
    name: /^(?:Gemfile|gems\.rb)$/i,
    runs: saysOtherThan(new RegExp(String.raw`^(?:${GEMFILE_LINE})?\s*(?:#.*)?$`)),
  },
  { command: /^bundle /, name: /^\.bundle$/i },
  {
    // If an old version of Composer has written this file, Composer runs all plugins that the project contains.
    command: /^composer /,
    name: /^composer\.lock$/i,
    runs: isFromOldComposer,
  },
  {
    // Composer runs plugins, and the scripts for these events, with every command. It accepts its settings in both
    // files, and `home` names a folder with further plugins.
    command: /^composer /,
    name: /^(?:composer|auth)\.json$/i,
    runs: says(
      /\\u|"(?:allow-plugins|home|[\w-]+-dir|repositories|init|command|pre-(?:command-run|pool-create)|(?:pre|post)-file-download)"/,
    ),
  },
  // These programs run Mercurial to find a version, and Mercurial uses the configuration in this folder.
  { command: /^(?:go|composer) /, name: /^\.hg$/i },
];

/**
 * Any other program may run commands from files that only it knows, even when it prints its help. For example, some
 * build tools first run the project's `SConstruct` or `premake5.lua`, because the help can list the project's tasks. So
 * the folder may contain only files from which no program runs commands, such as `README.md`.
 */
const UNKNOWN_STARTUP_FILE: StartupFile = {
  command: /--help$/,
  name: new RegExp(
    `^(?!(?:${[
      '\\.git(?:ignore|attributes|hub)?|\\.DS_Store|\\.editorconfig|\\.tool-versions|\\.[\\w-]+-version|src|docs|target',
      '(?:readme|license|licence|copying|changelog|authors|notice|dockerfile)(?:\\..*)?',
      'cargo\\.(?:toml|lock)|\\.cargo|rust-toolchain(?:\\.toml)?|go\\.(?:mod|sum)|\\.terraform(?:\\.lock\\.hcl)?',
      '.*\\.(?:md|txt|rst|adoc|pdf|docx?|xlsx?|pptx?|csv|tsv|log|html?|css|png|jpe?g|gif|webp|svg|ico|mp[34]|mov|wav|zip)',
      '.*\\.(?:c|cc|cpp|h|hpp|rs|go|java|tf|tfvars|sql|proto)',
    ].join('|')})$)`,
    'i',
  ),
};

/** Checks whether any program runs commands from a file or folder of this name, such as `.yarnrc.yml`. */
export function isStartupFile(file: string): boolean {
  return [...STARTUP_FILES, ...PROJECT_FILES].some(({ name }) => name.test(file));
}

/**
 * Subcommands that only read. Any other subcommand, such as `npm run lint`, runs only if the user has written a
 * permission rule for it. With that rule, the user accepts that the project's code runs.
 */
const READING_SUBCOMMAND =
  /^(?:-.*|ls|list|view|info|show|outdated|audit|search|explain|why|config|licenses|tree|metadata|pkgid|verify-project|version|freeze|dependency|environment|mod|pm)$/s;

/**
 * Returns a reason not to run a command in these folders, for example because one of them contains a startup file that
 * runs something.
 */
export function objectToFolders(program: string, args: readonly Word[], folders: Folders): string | undefined {
  const name = basename(program).toLowerCase();
  const toRemotes = name === 'git' ? objectToRemotes(args, folders) : undefined;
  if (toRemotes) return toRemotes;
  // Spaces inside a word are replaced, so that `'a --help'` does not look like a switch.
  const command = [name, ...args.map(({ text }) => text.replace(/\s/g, '_'))].join(' ');
  const isHelp = command.endsWith(' --help');
  const isReading = isHelp || READING_SUBCOMMAND.test(args[0]?.text ?? '');
  const startupFiles = [
    ...(ruleOfCmdlet(name) ? [] : STARTUP_FILES),
    ...(isReading ? PROJECT_FILES : []),
    ...(isHelp && !explainsItself(name) ? [UNKNOWN_STARTUP_FILE] : []),
  ].filter((file) => file.command.test(command));
  if (startupFiles.length === 0) return undefined;
  if (!folders) return `\`${program}\` takes orders from files of the folder where it runs. Name that folder plainly`;
  for (const folder of folders.flatMap(withFoldersAbove)) {
    const path = listFiles(folder).find((file) =>
      startupFiles.some(({ name, runs }) => name.test(file) && (!runs || containsText(join(folder, file), runs))),
    );
    if (path)
      return `\`${program}\` may run or show what \`${join(folder, path)}\` names. Read the project's files instead`;
  }
  return undefined;
}

function listFiles(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // missing, not a folder, or not readable
  }
}

/** Checks the text of a file, or of the files directly in a folder such as `.cargo`. */
function containsText(path: string, matches: (text: string) => boolean): boolean {
  return [path, ...listFiles(path).map((file) => join(path, file))].some((file) => isFileWith(file, matches));
}

function isFileWith(path: string, matches: (text: string) => boolean): boolean {
  try {
    const entry = statSync(path);
    return entry.isFile() && (entry.size > MAX_TEXT_SIZE || matches(readFileSync(path, 'utf8')));
  } catch {
    return false; // missing or unreadable, so the command cannot read it either
  }
}
