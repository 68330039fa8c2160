import { basename, dirname, resolve } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { escapeRegex, isFolder, normalizePath, paths } from '../../utils/index.ts';
import {
  getBashRejectionReason,
  mayMean,
  namesIn,
  readScript,
  withQuotedTexts,
  type NoSafePattern,
} from '../commands/index.ts';
import type { SessionContext } from './tool-call.ts';

/**
 * Returns what the answer "always allow" permits for later command lines: each command that does more than read, with
 * the switches that the user has seen, or the hosts from which the line downloads. Null means that the user is asked
 * every time.
 */
export function coverageOfLine(
  writtenLine: string,
  rules: MergedPermissionsConfig,
  { workingDirectory, cwd = workingDirectory }: Pick<SessionContext, 'cwd' | 'workingDirectory'>,
): string[] | null {
  const line = withQuotedTexts(writtenLine);
  const changing = findChangingCommands(line, rules, cwd);
  if (!changing?.length) return changing && [];
  const script = readScript(line, 'bash', Infinity);
  const written = script.pipelines.flat().map((command) => command.map(({ text }) => text));
  const commands = written.filter((words) => changing.some(({ command }) => command === words.join(' ')));
  const isFound = changing.every(({ command }) => commands.some((words) => words.join(' ') === command));
  const entered = findEnteredFolders(written);
  if (!isFound || [...commands.flat(), ...entered, ...script.settings].some(isExpanded)) return null;
  const [command, ...others] = commands;
  // "Always allow" covers the hosts of a download only if the line has no other command. In `curl … | sh`, the other
  // command runs the downloaded text.
  const hosts = command && others.length + script.settings.length === 0 ? hostsOf(command) : null;
  if (hosts) return hosts;
  const folders = findFoldersOutside([...commands.flat(), ...entered], cwd, workingDirectory);
  const covered = commands.flatMap((words) => {
    const text = words.join(' ');
    const name = coverageOf(words);
    const isUnusual = !NEW_NAME.test(text) && changing.some((each) => each.command === text && each.objection);
    // Without a subcommand, an unusual command may run its input as code.
    if (name === null || (isUnusual && !name.includes(' '))) return [null];
    const isExact = isUnusual || NAMES_WHAT_RUNS.test(name);
    const isSetting = (word: string, index: number) =>
      !ONLY_SHOWS.test(word) &&
      !name.includes(` ${word} `) && // the `-m` of `python -m pytest`
      (SETTING.test(word) || NAMES_FILE.test(words[index - 1] ?? ''));
    const start = isExact ? text : [name, ...findTrialSwitches(words)].join(' ');
    const settings = [...(isExact ? [] : words.filter(isSetting)), ...script.settings];
    return [start, ...settings.map((setting) => `${start} ${setting}`)];
  });
  return covered.every((entry) => entry !== null) ? covered.map((entry) => [entry, ...folders].join('\n')) : null;
}

/**
 * Most commands that only read with other arguments are unusual, such as `npm audit fix`, so "always allow" covers only
 * the same command again. These ones are usual, because they only create a name or copy a commit.
 */
const NEW_NAME = /^git (?:branch|cherry-pick|tag) /;

/**
 * Matches a switch, a variable such as `CC=clang` for `make`, a pattern that the shell can expand to a switch, and the
 * address of a repository. "Always allow" covers only those that the user has seen, because another one can make the
 * command run other code or delete something.
 */
const SETTING = /^-(?!-$)|^[*?[]|^[^\s=]+\s*=|^[\w.-]+@[\w.-]+:\S+$|^\w+::/;
/** Matches a switch before the name of a file that decides what the command does, as in `make -f a`. */
const NAMES_FILE = /^-(?:f|-?(?:file|filename|makefile))$/;
/**
 * Matches a switch with which most programs only show what they would do. Allowing `make -n` must not allow `make`, and
 * `black --check` must not allow `black`.
 */
const ONLY_SHOWS = /^-n$|^--?(?:check|diff|dry-?run|help|no-?emit|version)(?:=|$)/i;

/**
 * Commands whose words name packages or tasks whose code will run, so "always allow" covers only the same command again.
 * Allowing `npm install` must not allow `npm install other`, and `rake test` must not allow `rake test db:drop`.
 */
const NAMES_WHAT_RUNS =
  /^(?!git ).+ (?:add|get|i|install|require)$|(?:^|[ /])(?:ant|gradlew?|just|mvnw?|rake|task) |^yarn workspace$/;

/**
 * Returns the switches that match `ONLY_SHOWS`. Marks those after `--`, because many programs read them as names there:
 * `make build -- -n` builds.
 */
function findTrialSwitches(words: string[]): string[] {
  const end = words.indexOf('--');
  const found = words.flatMap((word, index) => {
    if (!ONLY_SHOWS.test(word)) return [];
    return end !== -1 && index > end ? `-- ${word}` : word;
  });
  return [...new Set(found)].toSorted();
}

/** Returns the words after each `cd`. */
function findEnteredFolders(commands: readonly string[][]): string[] {
  return commands.flatMap(([program = '', ...targets]) => {
    if (!/^(?:cd|pushd|popd)$/.test(program)) return [];
    // `cd -` and `popd` enter an earlier folder, which only the shell knows.
    if (program === 'popd' || targets.includes('-')) return ['$OLDPWD'];
    return targets.length > 0 ? targets : ['~'];
  });
}

/**
 * Returns the folders outside the working folder that the words of a command name. Each of them needs its own answer,
 * because `make` and `npm test` run what they find there, and a stranger may have written that.
 */
function findFoldersOutside(words: readonly string[], cwd = '/', workingDirectory = cwd): string[] {
  const root = paths.findFile(workingDirectory);
  const files = ['.', ...words.flatMap(namesIn)]
    .filter((name) => /^(?:~|\.{0,2}\/|\.{1,2}$)|\/\.\.(?:\/|$)/.test(name))
    .map((name) => paths.findFile(resolve(cwd, paths.expandTilde(name))) ?? name)
    .filter((file) => root === null || !pathStartsWith(file, root));
  return [...new Set(files.map((file) => (isFolder(file) ? file : dirname(file))))].toSorted();
}

/**
 * Returns the commands in the line that do more than read. Returns null if the line is refused for another reason, such
 * as the redirection in `ls > f`.
 */
function findChangingCommands(line: string, rules: MergedPermissionsConfig, cwd?: string): NoSafePattern[] | null {
  const commands: NoSafePattern[] = [];
  // Each round finds one more command and judges the whole line again, so the number of commands is limited.
  while (commands.length < 10) {
    const ownPatterns = commands.map(({ command }) => {
      const source = `^${escapeRegex(command)}$`;
      return { source, regex: new RegExp(source) };
    });
    const readOnlyBashPatterns = [...rules.readOnlyBashPatterns, ...ownPatterns];
    const reason = getBashRejectionReason(line, { ...rules, readOnlyBashPatterns }, { mayWriteTo: () => false, cwd });
    if (!reason) return commands;
    if (reason.type !== 'no_safe_pattern' || commands.some(({ command }) => command === reason.command)) return null;
    commands.push(reason);
  }
  return null;
}

/**
 * Checks whether the shell replaces a part of the word, so that the word does not show what will run. For example, `$_`
 * becomes the last word of the previous command.
 */
function isExpanded(word: string): boolean {
  const [, inBraces = ''] = /^[^{]*\{(.*)\}/s.exec(word) ?? [];
  return /[$`]/.test(word) || /,|\.\./.test(inBraces);
}

const wordSet = (...lines: string[]) => new Set(lines.flatMap((line) => line.split(' ')));

/**
 * "Always allow" never covers a command with one of these words. They are not even allowed as arguments, because a
 * program may run its arguments.
 */
const DANGEROUS_WORDS = wordSet(
  'rm rmdir mv cp ln dd tee truncate shred chmod chown chgrp mkfs fdisk parted',
  'kill killall pkill reboot shutdown halt poweroff curl wget ssh scp rsync sudo su doas',
  'sh bash zsh dash ksh fish pwsh powershell cmd exec dlx delete destroy drop prune publish',
);
/** "Always allow" never covers these switches, because the word after them is code, or because they delete something. */
const DANGEROUS_SWITCHES =
  '--config --delete --destroy --eval --exec --force --hard --node-options --script-shell --toolexec --upload-pack';
/** Arguments with the same effect: `-D`, `-E`, and `-`, with which a program reads its code from a pipe. */
const DANGEROUS_ARGUMENT = /^-[a-zA-Z]*[DE]$|^-$|\/dev\/(?:stdin|fd)|^\/proc\//;
const DANGEROUS_COMMAND = new RegExp(
  `^(?:${[
    'git (?:bisect|checkout|clean|clone|config|difftool|filter-.*|init|mergetool|push|rebase|reset|restore|submodule)',
    '(?:docker|podman)(?:[ -]compose)? run.*',
    '(?:npm|pnpm|yarn) (?:config|pkg|set)',
  ].join('|')})$`,
);

/** Programs that run their arguments as commands, or change the meaning of later commands. */
const RUNNERS = wordSet(
  'env xargs parallel nohup setsid nice ionice time timeout stdbuf watch script flock chroot unshare nsenter busybox',
  'pkexec runuser gosu setpriv systemd-run fakeroot firejail caffeinate unbuffer xvfb-run taskset chrt cross-env dotenv',
  'strace ltrace valgrind perf gdb find fd awk gawk mawk sed tar unzip patch install crontab at batch screen tmux open xdg-open',
  'ed ex vi vim nvim emacs less more man sqlite3 psql mysql lua luajit julia r rscript tclsh expect osascript gcloud az',
  '. alias bind builtin command enable eval exec export hash printf read set shopt source trap unset',
);

/**
 * Programs whose subcommands differ in risk. Allowing `npm test` must not allow `npm install`, and `python a.py` must
 * not allow `python -c`.
 */
const WITH_SUBCOMMANDS = wordSet(
  'git gh npm pnpm yarn bun pip pip3 uv poetry bundle cargo go brew apt apt-get systemctl',
  'docker docker-compose podman kubectl helm terraform aws',
  'node deno tsx ts-node py python python2 python3 ruby perl php',
  'ant gradle gradlew mvn mvnw rake rails just task nx turbo mix stack bazel composer dotnet swift dart flutter gem',
  'prisma supabase firebase heroku vercel netlify wrangler flyctl fly pulumi',
  'conda mamba pipx pipenv pdm hatch twine ruff alembic redis-cli',
  'knex sequelize sequelize-cli typeorm drizzle-kit lerna pm2 cdk sam serverless sls',
);
/** Commands in which the second word only names a topic, such as `git stash`. The third word decides what they do. */
const DECIDED_BY_THIRD_WORD = new RegExp(
  `^(?:${[
    '(?:aws|gh|prisma|supabase|firebase|heroku|vercel|netlify|wrangler|flyctl|fly|pulumi) .*',
    '\\S+ run|python\\S* manage\\.py|php artisan|git (?:remote|stash|worktree)|kubectl (?:config|rollout)|helm repo',
    '(?:docker|podman) (?:buildx|compose|container|context|image|network|system|volume)|uv pip',
  ].join('|')})$`,
);
/** Words before a complete command, such as `npx` in `npx tsc -b`, or `python -m` in `python -m pip install x`. */
const WRAPPER =
  /^(?:npx|bunx|uvx|(?:uv|poetry|pdm|pipenv|hatch|rye) run|bundle exec|(?:\S*\/)?py(?:thon[\d.]*)? -m)(?= )/;

/**
 * Returns the beginning of the command that "always allow" covers. For `npm test -- a` this is `npm test`, so a later
 * `npm test -- b` runs without a question.
 */
function coverageOf(words: string[]): string | null {
  const [program = '', second = ''] = words;
  const name = nameOf(program);
  if (/^(?:-|$)/.test(program) || RUNNERS.has(name) || words.some(isDangerousArgument)) return null;
  const wrapper = WRAPPER.exec(words.join(' '))?.[0];
  if (wrapper) {
    const wrapped = coverageOf(words.slice(wrapper.split(' ').length));
    return wrapped && `${wrapper} ${wrapped}`;
  }
  const hasSubcommands = WITH_SUBCOMMANDS.has(name);
  // Checks only the first three words. Later ones can be free text, such as a commit message.
  const checked = (hasSubcommands ? words.slice(0, 3) : words).flatMap((word) => word.split(' '));
  if (checked.some((word) => DANGEROUS_WORDS.has(nameOf(word)))) return null;
  if (!hasSubcommands) return program;

  const command = words.slice(0, DECIDED_BY_THIRD_WORD.test(`${name} ${second}`) ? 3 : 2).join(' ');
  const isNamed = /^\S+(?: [\w@./][\w@:./+-]*)+$/.test(command);
  return isNamed && !DANGEROUS_COMMAND.test(command) ? command : null;
}

function isDangerousArgument(word: string): boolean {
  // Some programs write long switches with a single dash, such as `-destroy`.
  const written = word.replace(/^-(?=\w\w)/, '--');
  return DANGEROUS_ARGUMENT.test(word) || DANGEROUS_SWITCHES.split(' ').some((name) => mayMean(written, name));
}

const HARMLESS_SWITCHES = {
  curl: /^(?:-[sSLfiIv46]+|--(?:compressed|fail|head|include|location|show-error|silent))$/,
  wget: /^-(?:q|nv|q?O-)$/,
};
const ADDRESS = /^https?:\/\/([a-z\d.-]+)(?::\d+)?(?:\/.*)?$/is;

/** Returns the hosts of a command that only prints the content of web addresses. */
function hostsOf([program, ...args]: string[]): string[] | null {
  if (program !== 'curl' && program !== 'wget') return null;
  // Without `-O-`, `wget` writes a file.
  if (program === 'wget' && !args.some((arg) => /^-q?O-$/.test(arg))) return null;
  const hosts = args
    .filter((arg) => !HARMLESS_SWITCHES[program].test(arg))
    .map((address) => ADDRESS.exec(address)?.[1]?.toLowerCase());
  return hosts.length > 0 && hosts.every((host) => host !== undefined) ? hosts.map((host) => `https://${host}`) : null;
}

/** Returns "rm" for `/bin/rm` and `RM.exe`. */
function nameOf(word: string): string {
  return basename(normalizePath(word))
    .toLowerCase()
    .replace(/(?<=.)\..*/s, '');
}
