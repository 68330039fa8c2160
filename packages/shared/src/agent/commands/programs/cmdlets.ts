import type { Word } from '../words.ts';
import { all, type Rule } from './rules.ts';

// Rules for PowerShell's own commands. Their parameters start with one dash and can be shortened.

/**
 * Parameters that name a variable to which the cmdlet writes. The name can also mean an environment variable or a file,
 * as in `-OutVariable env:PATH`.
 */
const NAMES_A_VARIABLE = /^-(?:(?:out|error|warning|information)v.*|p(?:i(?:p.*)?)?|[oepwi]v)$/i;

function settingNoVariable(args: readonly Word[]): string | undefined {
  const setting = args.find(({ text }) => NAMES_A_VARIABLE.test(text));
  if (setting) return `\`${setting.text}\` can change what later commands do. Leave it out`;
  const splatted = args.find(({ text, isExact }) => !isExact && /^@\w/.test(text));
  return splatted && `\`${splatted.text}\` may hold parameters that do more. Write them out`;
}

/** Allows only these parameters, written in full. */
function onlyParameters(allowed: string): Rule {
  const names = allowed.toLowerCase().split(' ');
  return (args) => {
    const other = args.find(({ text }) => /^-[a-z]/i.test(text) && !names.includes(text.slice(1).toLowerCase()));
    return other && `\`${other.text}\` is not among the parameters that are known to read only. Leave it out`;
  };
}

/** Refuses paths, because PowerShell would load the script or module at that path to describe it. */
function nameOnly(args: readonly Word[]): string | undefined {
  const path = args.find(({ text, isExact }) => !isExact || !/^[\w*?-][\w.*?-]*$/.test(text));
  return path && `\`${path.text}\` may be a file, which it would load. Give it the name of a command or module`;
}

const findingPackages = onlyParameters(
  'Name RequiredVersion MinimumVersion MaximumVersion AllVersions AllowPrerelease ProviderName Source Repository Tag ' +
    'Filter Includes Command DscResource IncludeDependencies First Skip',
);

const rules = new Map<string, Rule>(
  Object.entries({
    'find-package': findingPackages,
    'find-module': findingPackages,
    'get-package': findingPackages,
    'get-installedmodule': findingPackages,
    'get-command': all(
      nameOnly,
      onlyParameters('Name Verb Noun Module CommandType Type All Syntax TotalCount ParameterName ParameterType'),
    ),
    'get-help': all(
      nameOnly,
      onlyParameters('Name Category Component Functionality Role Detailed Full Examples Parameter'),
    ),
    'get-module': all(nameOnly, onlyParameters('Name ListAvailable All PSEdition')),
    'foreach-object': () => 'It calls what it is given. Use Select-Object',
    'measure-command': () => 'It runs what it is given',
  }),
);

const READING_CMDLET =
  /^(?:compare|convertfrom|convertto|find|format|get|group|join|measure|out|resolve|select|sort|split|test|where|write)-[a-z]+$/;

/** Returns the rule for a cmdlet, whose name must be in lower case. */
export function ruleOfCmdlet(name: string): Rule | undefined {
  const own = rules.get(name);
  if (own) return all(settingNoVariable, own);
  return READING_CMDLET.test(name) ? settingNoVariable : undefined;
}
