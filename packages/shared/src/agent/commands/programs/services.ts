import { userInfo } from 'node:os';
import { readArguments } from '../arguments.ts';
import type { Word } from '../words.ts';
import { all, hidesNoSwitch, never, only, operandsOf, subcommands, type Rule } from './rules.ts';

const compose = subcommands({
  config: () => 'It shows what stands in any file that the project names. Read the Compose file instead',
});

/** Programs for services, networks and the system. */
export const serviceRules: Record<string, Rule> = {
  gh: all(
    asksGitHub,
    subcommands({
      api: all(hidesNoSwitch, readingRequest),
      auth: never('-t --show-token'),
      config: never('oauth_token'),
    }),
  ),
  docker: subcommands({ compose }),
  'docker-compose': compose,
  kubectl: all(
    // `-k` can make `kubectl` fetch a repository with git, which can run a program while it fetches.
    never(
      // `--server` and some other switches can send the user's token to another server. `--raw`, `--flatten` and a
      // detailed log with `-v` can print keys.
      '-k --kustomize --kubeconfig --kuberc --cache-dir --log-dir --log-file --profile --profile-output -s --server ' +
        '--raw --flatten -v --v --vmodule',
      '-c -f -l -L -n -o -s',
    ),
    subcommands({ 'cluster-info': never('--output-directory'), get: showingNoSecrets }),
  ),

  ip: subcommands({ 'addr link route neigh': all(showing, hidesNoSwitch) }),
  ifconfig: (args) =>
    args.every(({ text, isExact }, index) => isExact && (/^-[almsuv]+$/.test(text) || index === args.length - 1))
      ? undefined
      : 'Name one interface and nothing else',
  ss: never('-K --kill -D --diag', '-f -A -F -N'),
  // Without a host, `nslookup` reads commands from its input, and some of them write files.
  nslookup: (args) => {
    const [host] = operandsOf(args);
    return host && host.text !== '-' ? undefined : 'Name the host to look up';
  },
  ps: all(never('-E'), showingNoEnvironment),
  htop: () => 'Its input can tell it to end processes. Use `ps` or `top -b -n 1`',
  lspci: never('-q -Q'),

  hostname: all(
    only('-s -f -d -i -I -A -a -y --short --fqdn --long --domain --ip-address --all-ip-addresses --all-fqdns --alias'),
    (args) => (operandsOf(args).length > 0 ? 'It would give the computer a new name. Leave the name out' : undefined),
  ),
  date: all(
    only(
      '-u -R -j -n -I= -d= -r= -v= -f= -z= --date --reference --iso-8601 --rfc-3339 --rfc-email --utc --universal --file',
    ),
    showingDate,
  ),
};

/** Allows a list of the names of secrets. Refuses the formats that also print their values, such as `-o yaml`. */
function showingNoSecrets(args: readonly Word[]): string | undefined {
  const withValue = '-o --output --template -f --filename -n --namespace -l --selector -L --context';
  const { switches, operands } = readArguments(args, withValue.split(' '));
  const showsValues = switches.some(
    ({ name, value }) => name === '--template' || (/^(?:-o|--output)$/.test(name) && !/^=?(?:name|wide)$/.test(value)),
  );
  if (!showsValues) return undefined;
  const mayBeSecret =
    switches.some(({ name }) => /^(?:-f|--filename)$/.test(name)) ||
    operands.some(({ text, isExact }) => !isExact || /(?:^|,)secrets?(?:[./,]|$)/i.test(text));
  return mayBeSecret
    ? 'It would show what is in secrets. Leave out the format, or name another kind of object'
    : undefined;
}

function showing([action]: readonly Word[]): string | undefined {
  return !action || /^(?:show|list|ls|get)$/.test(action.text)
    ? undefined
    : 'Only `show`, `list` and `get` change nothing';
}

/** Switches of `ps` that take a value both with a dash and without one. */
const PS_WITH_VALUE = ['-o', '-O', '-k', '-p', '-q', '-t', '-U'];
/** Switches of `ps` that take a value only with a dash. */
const PS_WITH_VALUE_AFTER_DASH = ['-C', '-G', '-g', '-s', '-u'];

/**
 * Refuses `ps e` and `ps auxe`, because they print the environment of every process, which can contain keys. `ps -axe`
 * prints it too: if `ps` does not accept a switch, it reads all switches again as if they had no dash.
 */
function showingNoEnvironment(args: readonly Word[]): string | undefined {
  const { switches, operands } = isReadOnce(args)
    ? {
        ...readArguments(args, [...PS_WITH_VALUE, ...PS_WITH_VALUE_AFTER_DASH, '--format', '--sort', '--ppid']),
        switches: [],
      }
    : readArguments(args, PS_WITH_VALUE);
  const shows =
    switches.some(({ name }) => name === '-e') ||
    operands.some(({ text, isExact }) => !isExact || /^[a-z]*e/i.test(text));
  return shows ? 'It may show the environment of processes. Write switches as in `ps -ef` or `ps aux`' : undefined;
}

/**
 * Checks whether `ps` certainly accepts these switches. Otherwise it reads them again as if they had no dash. `ps`
 * refuses some combinations of switches, and users and groups that do not exist.
 */
function isReadOnce(args: readonly Word[]): boolean {
  const { switches } = readArguments(args, [...PS_WITH_VALUE, ...PS_WITH_VALUE_AFTER_DASH]);
  const letters = switches.flatMap(({ name }) => (name.startsWith('--') ? [] : name.slice(1))).join('');
  const isKnown = (value: string) => /^(?:\d+|root)$/.test(value) || value === userInfo().username;
  return (
    /^(?:[ACGLUadegpqstuwfFjly]*|[ACGLUadegpqstuwo]*)$/.test(letters) &&
    switches.every(({ name, value }) => !/^-[GUgsu]$/.test(name) || isKnown(value))
  );
}

function showingDate(args: readonly Word[]): string | undefined {
  const setsClock = operandsOf(args, '-d -r -v -f -z --date --reference --file').some(
    ({ text }) => !text.startsWith('+'),
  );
  return setsClock && !args.some(({ text }) => text === '-j')
    ? 'It would set the clock. Begin the format with +, and give a date with -d'
    : undefined;
}

const ADDRESS = /^(?:\w+:\/\/(?<host>[^/]*)|git@(?<gitHost>[^/:]*))/i;
/** Matches a name like `host.example/owner/repo`. */
const HOST_IN_NAME = /^([\w-]+(?:\.[\w-]+)+(?::\d+)?|[\w-]+:\d+)\/[^/\s]+\/[^/\s]+$/;

/**
 * Refuses servers other than github.com, because `gh` would send them a token from the environment. That token is meant
 * only for a company's own GitHub server.
 */
function asksGitHub(args: readonly Word[]): string | undefined {
  const other = args.find(({ text }) => {
    const value = text.replace(/^(?:-R|--[\w-]+=)/, '');
    const { host: named, gitHost } = ADDRESS.exec(value)?.groups ?? {};
    const host = named ?? gitHost ?? HOST_IN_NAME.exec(value)?.[1];
    return text.startsWith('--hostname') || (host !== undefined && !/^(?:api\.|gist\.)?github\.com$/i.test(host));
  });
  return other && `\`${other.text}\` may send the user's token to another server. Name the repository as OWNER/REPO`;
}

function readingRequest(args: readonly Word[]): string | undefined {
  const isGet = (index: number) => {
    const text = args[index]?.text ?? '';
    return (
      /^(?:--method=|-X=?)get$/i.test(text) ||
      (/^(?:--method|-X)$/.test(text) && /^get$/i.test(args[index + 1]?.text ?? ''))
    );
  };
  const namesMethod = ({ text }: Word) => /^(?:--method|-[a-zA-Z]*X)|method-override/i.test(text);
  if (args.some((arg, index) => namesMethod(arg) && !isGet(index))) return 'Only GET requests read';
  // `--method GET` must be at the beginning. At any later position, it could be the value of another switch.
  const sendsFields = args.some(({ text }) => /^(?:-[a-zA-Z]*[fF]|--field|--raw-field|--input)/.test(text));
  return sendsFields && !isGet(0) ? 'Fields are sent with POST. Begin with `gh api --method GET`' : undefined;
}
