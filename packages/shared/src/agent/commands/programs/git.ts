import type { Word } from '../words.ts';
import { all, never, only, operandsOf, subcommands, type Rule } from './rules.ts';

const writesNoFile = never('--output');

const listing =
  '--list -l --contains --no-contains --merged --no-merged --points-at --sort --format --column --no-column --color ' +
  '--no-color -i --ignore-case --omit-empty';

/** Git, without the harmless switches in front of the subcommand. */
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
    // Behind the remote stand names of branches.
    objectToAddresses(operandsOf(args, '--sort').slice(0, 1)),
  ),
  config: all(
    only(
      '--get --get-all --get-regexp --get-urlmatch -l --list --global --local --system --worktree --show-origin ' +
        '--show-scope --name-only -z --null --type --bool --int --path --default --includes --no-includes -f= --file',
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

/** Git starts the program that `ext::` names, and in a folder those of a configuration that may be a stranger's. */
function objectToAddresses(remotes: readonly Word[]): string | undefined {
  const other = remotes.find(({ text, isExact }) => !isExact || !(REMOTE_NAME.test(text) || REMOTE_ADDRESS.test(text)));
  return other && `\`${other.text}\` may run a program. Use the name of a remote, or its https or ssh address`;
}

/** The remotes that a command asks by their names. Git takes a name that it does not know for a folder. */
export function remotesByName(args: readonly Word[]): string[] {
  const [subcommand, ...rest] = skipGitSwitches(args);
  const operands = operandsOf(rest, '--sort').map(({ text }) => text);
  const remotes = subcommand?.text === 'ls-remote' ? operands.slice(0, 1) : operands.slice(1);
  const asks = subcommand?.text === 'ls-remote' || (subcommand?.text === 'remote' && operands[0] === 'show');
  return asks ? remotes.filter((name) => REMOTE_NAME.test(name)) : [];
}

/** A name makes a new branch or tag, unless there is a switch that lists. */
function listsNames(args: readonly Word[]): string | undefined {
  const lists = args.some(({ text }) =>
    /^(?:-l|-n\d*|--list|--(?:no-)?contains|--(?:no-)?merged|--points-at)(?:=|$)/.test(text),
  );
  return lists || operandsOf(args).length === 0 ? undefined : 'A name alone creates it. Add --list to look at it';
}

const WITH_VALUE = /^(?:-C|--work-tree|--namespace)$/;
const WITHOUT_VALUE =
  /^(?:-[pP]|--(?:no-pager|paginate|no-optional-locks|no-replace-objects|(?:literal|glob|icase)-pathspecs|(?:work-tree|namespace)=.*))$/s;

/**
 * The arguments from the subcommand on. Otherwise the folder in `git -C log reset` would pass for the subcommand. Switches
 * that can run something stay, and no rule lets them through: `-c`, and those that name a repository outright, which may
 * be one that a clone has brought along.
 */
export function skipGitSwitches(args: readonly Word[]): readonly Word[] {
  const [first, second] = args;
  if (!first || first.hidesSwitches) return args;
  if (WITHOUT_VALUE.test(first.text)) return skipGitSwitches(args.slice(1));
  return WITH_VALUE.test(first.text) && second && !second.hidesSwitches ? skipGitSwitches(args.slice(2)) : args;
}
