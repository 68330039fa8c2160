import { basename } from 'node:path';
import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { escapeRegex, normalizePath } from '../../utils/index.ts';
import { getBashRejectionReason } from '../commands/index.ts';

/**
 * What "always allow" covers of a command line: each command in it that does more than read, or the hosts that it
 * fetches from. Null when it covers nothing, and the user is asked every time.
 */
export function coverageOfLine(line: string, rules: MergedPermissionsConfig, cwd?: string): string[] | null {
  const commands = findChangingCommands(line, rules, cwd)?.map((command) => command.split(' '));
  if (!commands || commands.flat().some(isExpanded)) return null;
  const [command, ...others] = commands;
  // What is fetched must not reach a program that could run it.
  const hosts = command && others.length === 0 ? hostsOf(command) : null;
  if (hosts) return hosts;
  const covered = commands.map(coverageOf);
  return covered.every((entry) => entry !== null) ? covered : null;
}

/** Null when not only its commands keep the line from being read-only, but how it is written. */
function findChangingCommands(line: string, rules: MergedPermissionsConfig, cwd?: string): string[] | null {
  const commands: string[] = [];
  // Each round judges the whole line again: nobody waits for a very long one.
  while (commands.length < 10) {
    const ownPatterns = commands.map((source) => ({ source, regex: new RegExp(`^${escapeRegex(source)}$`) }));
    const readOnlyBashPatterns = [...rules.readOnlyBashPatterns, ...ownPatterns];
    const reason = getBashRejectionReason(line, { ...rules, readOnlyBashPatterns }, { mayWriteTo: () => false, cwd });
    if (!reason) return commands;
    if (reason.type !== 'no_safe_pattern' || commands.includes(reason.command)) return null;
    commands.push(reason.command);
  }
  return null;
}

/** The shell may make switches of it that stand nowhere: `$_` is what the command before ended with. */
function isExpanded(word: string): boolean {
  const [, inBraces = ''] = /^[^{]*\{(.*)\}/s.exec(word) ?? [];
  return /[$`]/.test(word) || /,|\.\./.test(inBraces);
}

const wordSet = (...lines: string[]) => new Set(lines.flatMap((line) => line.split(' ')));

/** Never covered, also not as arguments: the program in front may run them. */
const DANGEROUS_WORDS = wordSet(
  'rm rmdir mv cp ln dd tee truncate shred chmod chown chgrp mkfs fdisk parted',
  'kill killall pkill reboot shutdown halt poweroff curl wget ssh scp rsync sudo su doas',
  'sh bash zsh dash ksh fish pwsh powershell cmd exec dlx delete destroy drop prune publish',
);
/** Arguments that destroy, or that bring code of their own: a switch, a variable of `make`, what comes through a pipe. */
const DANGEROUS_ARGUMENT = new RegExp(
  '^--?(?:config|D|delete|destroy|eval|exec|force|hard|node-options|script-shell|toolexec|upload-pack)\\b|' +
    '^\\w+=|^-$|/dev/(?:stdin|fd)|^/proc/',
);
const DANGEROUS_COMMAND = new RegExp(
  `^(?:${[
    'git (?:bisect|checkout|clean|clone|config|difftool|filter-.*|init|mergetool|push|rebase|reset|restore|submodule)',
    '(?:docker|podman)(?:[ -]compose)? run.*',
    '(?:npm|pnpm|yarn) (?:config|pkg|set)',
  ].join('|')})$`,
);

/** They run what their arguments say, or change what later commands mean. */
const RUNNERS = wordSet(
  'env xargs parallel nohup setsid nice ionice time timeout stdbuf watch script flock chroot unshare nsenter busybox',
  'strace ltrace gdb find fd awk gawk mawk sed tar unzip patch install crontab at batch screen tmux open xdg-open',
  'ed ex vi vim nvim emacs less more man sqlite3 psql mysql lua luajit julia r rscript tclsh expect osascript gcloud az',
  '. alias bind builtin command enable eval exec export hash printf read set shopt source trap unset',
);

/** They do one thing or another: `npm test` says nothing about `npm install`, nor `python a.py` about `python -c`. */
const MANIFOLD = wordSet(
  'git gh npm pnpm yarn bun pip pip3 uv poetry cargo go brew apt apt-get systemctl',
  'docker docker-compose podman kubectl helm terraform aws',
  'node deno tsx ts-node python python2 python3 ruby perl php',
);
/** With the second word it is only said what they are about: the third one tells. */
const SUBJECT = new RegExp(
  `^(?:${[
    '(?:aws|gh) .*|\\S+ run|python\\S* -m|git (?:remote|stash|worktree)|kubectl (?:config|rollout)|helm repo',
    '(?:docker|podman) (?:buildx|compose|container|context|image|network|system|volume)',
  ].join('|')})$`,
);
/** What follows is a command of its own. */
const WRAPPER = /^(?:(?:npx|bunx|uvx)(?= )|(?:uv|poetry) run(?= ))/;

/** The beginning that a yes is for, whatever follows. */
function coverageOf(words: string[]): string | null {
  const [program = '', second = ''] = words;
  const name = nameOf(program);
  if (/^(?:-|$)/.test(program) || RUNNERS.has(name) || words.some((word) => DANGEROUS_ARGUMENT.test(word))) return null;
  const wrapper = WRAPPER.exec(words.join(' '))?.[0];
  if (wrapper) {
    const wrapped = coverageOf(words.slice(wrapper.split(' ').length));
    return wrapped && `${wrapper} ${wrapped}`;
  }
  const isManifold = MANIFOLD.has(name);
  // Behind the first words of these stand texts, such as a commit's message.
  if ((isManifold ? words.slice(0, 3) : words).some((word) => DANGEROUS_WORDS.has(nameOf(word)))) return null;
  if (!isManifold) return program;

  const command = words.slice(0, SUBJECT.test(`${name} ${second}`) ? 3 : 2).join(' ');
  const isNamed = / [\w@./][\w@:./+-]*$/.test(command);
  return isNamed && !DANGEROUS_COMMAND.test(command) ? command : null;
}

const HARMLESS_SWITCHES = {
  curl: /^(?:-[sSLfiIv46]+|--(?:compressed|fail|head|include|location|show-error|silent))$/,
  wget: /^-(?:q|nv|q?O-)$/,
};
const ADDRESS = /^https?:\/\/([a-z\d.-]+)(?::\d+)?(?:\/.*)?$/is;

/** For a command that does nothing but show what stands at some addresses. */
function hostsOf([program, ...args]: string[]): string[] | null {
  if (program !== 'curl' && program !== 'wget') return null;
  // Without this switch wget makes a file.
  if (program === 'wget' && !args.some((arg) => /^-q?O-$/.test(arg))) return null;
  const hosts = args
    .filter((arg) => !HARMLESS_SWITCHES[program].test(arg))
    .map((address) => ADDRESS.exec(address)?.[1]?.toLowerCase());
  return hosts.length > 0 && hosts.every((host) => host !== undefined) ? hosts.map((host) => `https://${host}`) : null;
}

/** "rm" for `/bin/rm` and `RM.exe`. */
function nameOf(word: string): string {
  return basename(normalizePath(word))
    .toLowerCase()
    .replace(/(?<=.)\..*/s, '');
}
