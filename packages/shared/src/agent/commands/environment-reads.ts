import { basename } from 'node:path';
import { withoutSecrets } from '../../utils/index.ts';
import { readArguments } from './arguments.ts';
import type { Shell } from './syntax.ts';

export const SECRET_NAME =
  /key|token|secret|passw|passphrase|credential|private|(?:^|_)(?:auth|cookie|jwt|pass|pat)(?:_|$)|_pwd$/i;

/** Programs that convert data such as JSON. They can also print the environment, as in `jq -n env`. */
const READS_DATA = /^(?:jq|yq|xq)$/;
const ASKS_ENVIRONMENT = new RegExp(
  [
    // jq accepts spaces in `$ ENV`, and even a comment after the `$`.
    String.raw`\$\s*(?:ENV\b|#)`,
    String.raw`(?<![.\w"'$-])(?:str)?env(?:subst)?\b(?!\s*:|["'\w-]|\.(?:json|ya?ml|xml)$)`,
    // Matches `1-env.API_KEY`, because the error message of this subtraction quotes the key. Does not match the names
    // of files, such as `my-env.json` and `my-env`.
    String.raw`-env\b(?!["'\w-]|\.(?:json|ya?ml|xml)$|$)`,
    // Matches the use of a script or module from a file. Its code is not checked, so it could print the environment.
    String.raw`(?<![.\w"])(?:import|include)\s*["#]|\bmodulemeta\b|^-[a-zA-Z]*[fL]|^--from-file`,
  ].join('|'),
);

/** PowerShell's names for the environment. `env:PATH` is one variable, but `env:` alone means the whole environment. */
const PROVIDER = /(?<!\w)env(?:ironment:)?:[\\/]?(\w*)|StartInfo|EnvironmentVariables/gi;

/** Checks whether the command prints environment variables that may contain keys. */
export function showsSecretVariables([program = '', ...args]: readonly string[], shell: Shell): boolean {
  const name = basename(program).toLowerCase();
  if (args.length === 1 && /^--(?:help|version)$/.test(args[0] ?? '')) return false;
  if (name === 'env') return args.length === 0;
  const names = args.filter((arg) => !arg.startsWith('-'));
  if (name === 'printenv') return names.length === 0 || names.some((each) => !/^\w+$/.test(each) || isSecret(each));
  if (READS_DATA.test(name)) return args.some((arg) => ASKS_ENVIRONMENT.test(arg));
  if (name === 'gh') {
    const { switches } = readArguments(args, ['-q', '--jq']);
    return switches.some((each) => /^(?:-q|--jq)$/.test(each.name) && ASKS_ENVIRONMENT.test(each.value));
  }
  if (shell !== 'powershell' || /^(?:select-string|sls)$/.test(name)) return false;
  return [program, ...args].some((word) =>
    [...word.matchAll(PROVIDER)].some(([, variable]) => !variable || isSecret(variable)),
  );
}

/**
 * Checks whether an expansion such as `$API_KEY` prints a secret. `${API_KEY:+set}` does not, because it only shows
 * whether the variable is set.
 */
export function isSecretExpansion(expansion: string): boolean {
  const [, name = '', operator = ''] = /^\$\{?[#!]?(?:env:)?(\w+)(:?\+)?/i.exec(expansion) ?? [];
  return operator === '' && isSecret(name);
}

function isSecret(name: string): boolean {
  const value = process.env[name] ?? '';
  // The value is checked too, because the address of a database can contain a password.
  return SECRET_NAME.test(name) || withoutSecrets(value) !== value;
}
