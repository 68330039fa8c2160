import type { Word } from '../words.ts';
import { all, never, only, operandsOf, subcommands, type Rule } from './rules.ts';

const writesNoFile = never('--output');

const listing =
  '--list -l --contains --no-contains --merged --no-merged --points-at --sort --format --column --no-column --color ' +
  '--no-color -i --ignore-case --omit-empty';

/** The rule for git. Expects that `skipGitSwitches` has removed the harmless switches before the subcommand. */
export const gitRule: Rule = (args) => {
  const first = args[0]?.text ?? '';
  return first.startsWith('-') ? `\`${first}\` can make git run something. Begin with the subcommand` : reading(args);
};

const reading = subcommands({
  'status rev-parse ls-files ls-tree cherry describe shortlog blame annotate show-ref show-branch': writesNoFile,
  'log diff show whatchanged diff-tree diff-index diff-files': writesNoFile,
  branch: all(
    only(`${listing} -a --all -r --remotes -v -vv --verbose --show-current --abbrev --no-abbrev`),
    listsNames,
  ),
  tag: all(only(`${listing} -n`), listsNames),
  stash: subcommands({ 'list show': writesNoFile }),
  reflog: all(writesNoFile, never('expire delete drop write')),
  remote: all(only('-v --verbose -n --push --all'), (args) => {
    const [action, ...remotes] = operandsOf(args);
    if (!action || action.text === 'get-url') return undefined;
    return action.text === 'show' ? objectToAddresses(remotes) : 'Only `show` and `get-url` change nothing';
  }),
  'ls-remote': all(never('--upload-pack --exec -o --server-option'), (args) =>
    // Checks only the first word, which is the remote. The words after it are names of branches.
    objectToAddresses(operandsOf(args, '--sort').slice(0, 1)),
  ),
  config: all(
    only(
      '--get --get-all --get-regexp --get-urlmatch -l --list --global --local --system --worktree --show-origin ' +
        '--show-scope --name-only -z --null --type --bool --int --path --default --no-includes -f= --file',
    ),
    (args) =>
      args.some(({ text }) => /^(?:--get.*|-l|--list)$/.test(text))
        ? undefined
        : 'Only --get and --list change nothing',
  ),
  history: () => 'It may rewrite commits. Use `git log`',
});

const REMOTE_NAME = /^\w[\w-]*$/;
const REMOTE_ADDRESS = /^(?:(?:https|ssh):\/\/\w|\w[\w.-]*@\w[\w.-]*:(?!:))/;

/**
 * Refuses unusual addresses. Git runs the program in an `ext::` address. If the address is a folder, git runs programs
 * from the configuration of the repository there, which may come from a stranger.
 */
function objectToAddresses(remotes: readonly Word[]): string | undefined {
  const other = remotes.find(({ text, isExact }) => !isExact || !(REMOTE_NAME.test(text) || REMOTE_ADDRESS.test(text)));
  return other && `\`${other.text}\` may run a program. Use the name of a remote, or its https or ssh address`;
}

/**
 * Returns the remotes that a command contacts by name, such as `origin`. The caller must check these names, because git
 * uses the name of an unknown remote as the path of a folder.
 */
export function remotesByName(args: readonly Word[]): string[] {
  const [subcommand, ...rest] = skipGitSwitches(args);
  const operands = operandsOf(rest, '--sort').map(({ text }) => text);
  const remotes = subcommand?.text === 'ls-remote' ? operands.slice(0, 1) : operands.slice(1);
  const asks = subcommand?.text === 'ls-remote' || (subcommand?.text === 'remote' && operands[0] === 'show');
  return asks ? remotes.filter((name) => REMOTE_NAME.test(name)) : [];
}

/**
 * Refuses `git branch new` and `git tag new`, because they create a branch or tag. A name is allowed with a switch that
 * lists, as in `git branch --list new`.
 */
function listsNames(args: readonly Word[]): string | undefined {
  const lists = args.some(({ text }) =>
    /^(?:-l|-n\d*|--list|--(?:no-)?contains|--(?:no-)?merged|--points-at)(?:=|$)/.test(text),
  );
  return lists || operandsOf(args).length === 0 ? undefined : 'A name alone creates it. Add --list to look at it';
}

const WITH_VALUE = /^(?:-C|--namespace)$/;
/** Settings for `-c` that only change how git prints, such as file names in Japanese. */
const PRINT_SETTING = /^(?:core\.quotepath|color\.ui)(?:=\w*)?$/i;
const WITHOUT_VALUE =
  /^(?:-[pP]|--(?:no-pager|paginate|no-optional-locks|no-replace-objects|(?:literal|glob|icase)-pathspecs|namespace=.*))$/s;

/**
 * Skips the harmless switches before the subcommand, so that `reset` is the subcommand of `git -C log reset`, and not
 * `log`. Stops at any other switch, and `gitRule` then refuses the command. For example, `-c` can make git run a
 * program, and `--git-dir` can name a harmful repository inside a clone. With `--work-tree=$HOME`, `git diff` would show
 * the user's `.ssh/id_rsa` if the clone has a file of this name.
 */
export function skipGitSwitches(args: readonly Word[]): readonly Word[] {
  const [first, second] = args;
  if (!first || first.hidesSwitches) return args;
  if (WITHOUT_VALUE.test(first.text)) return skipGitSwitches(args.slice(1));
  if (first.text === '-c' && second?.isExact && PRINT_SETTING.test(second.text)) return skipGitSwitches(args.slice(2));
  return WITH_VALUE.test(first.text) && second && !second.hidesSwitches ? skipGitSwitches(args.slice(2)) : args;
}
