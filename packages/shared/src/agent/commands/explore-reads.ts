import { isSecretExpansion, showsSecretVariables } from './environment-reads.ts';
import { onlyShown, readsOf, type NameUse } from './file-reads.ts';
import type { GuardedFiles } from './guarded-files.ts';
import { possibleTexts, withHiddenNames, type Variables } from './possible-texts.ts';
import type { Shell } from './syntax.ts';
import { namesIn, type Script, type ShellWord } from './script-words.ts';

/**
 * Secrets that a command would read. `words` is the part of the command that reads them, such as `cat .env`. A
 * project's keys and the environment are reported only in Explore mode.
 */
export type GuardedRead =
  | { kind: 'keys' | 'environment'; words: string }
  | { kind: 'project keys'; words: string; file: string };

interface Surroundings {
  files: GuardedFiles;
  /** The folders in which the commands may run. */
  folders: readonly string[];
  variables: Variables;
  shell: Shell;
}

/** A command of a pipeline. */
export interface Step {
  words: readonly ShellWord[];
  /** What the later commands of the pipeline do with the names that this one prints. */
  nameUse: NameUse;
}

/** Checks whether a script prints keys from the environment or from a project's files. */
export function findExploreRead(
  script: Script,
  steps: readonly Step[],
  surroundings: Surroundings,
): GuardedRead | null {
  const expansion = script.expansions.find(isSecretExpansion);
  if (expansion) return { kind: 'environment', words: expansion };
  // A program can print a file that a variable names, as in `XML_CATALOG_FILES=.env xmllint a.xml`.
  const named = [...script.inputs, ...script.settings.map((text) => ({ text, isExact: false }))];
  const inputs: Step = { words: [{ text: '<', isExact: true }, ...named], nameUse: onlyShown };
  for (const { words: command, nameUse } of [...steps, inputs]) {
    const words = command.map(({ text }) => text).join(' ');
    const call = command.flatMap((word) => fillIn(word, surroundings.variables));
    if (showsSecretVariables(call, surroundings.shell)) return { kind: 'environment', words };
    const patterns = new Set(
      command.filter(({ isExact }) => !isExact).flatMap((word) => fillIn(word, surroundings.variables)),
    );
    // `grep *` can become `grep a b`, which searches for `a` in the file `b`. So a command is also checked with two
    // words in place of each pattern.
    const longer = call.flatMap((word) => (patterns.has(word) && WILDCARD.test(word) ? [word, word] : [word]));
    const file =
      findProjectKeys(call, nameUse, patterns, surroundings) ??
      (longer.length > call.length ? findProjectKeys(longer, nameUse, patterns, surroundings) : undefined);
    if (file) return { kind: 'project keys', words, file };
  }
  return null;
}

const WILDCARD = /[*?[]/;

function fillIn({ text, isExact }: ShellWord, variables: Variables): string[] {
  return isExact ? [text] : possibleTexts(text, variables);
}

/** `patterns` contains the words of the call that the shell expands, such as `*.ts`. */
function findProjectKeys(
  call: readonly string[],
  nameUse: NameUse,
  patterns: ReadonlySet<string>,
  { files, folders, shell }: Surroundings,
): string | undefined {
  const isPowerShell = shell === 'powershell';
  const reads = readsOf(isPowerShell && call[0] === 'ls' ? ['dir', ...call.slice(1)] : call, nameUse);
  const names = reads.files
    .flatMap((text) => namesIn(text).filter((name) => isPowerShell || patterns.has(text) || !WILDCARD.test(name)))
    .map((name) => (isPowerShell ? withHiddenNames(name) : name));
  // `(cd lib; git ls-files) | xargs cat` lists the committed files of `lib`, but reads the files that have these names
  // in the current folder. So the current folder is searched for keys.
  const isElsewhere = nameUse.readsFiles && folders.length > 1 && call[0] === 'git';
  for (const folder of folders) {
    const named = [...names, ...(reads.printed ?? [])].flatMap((name) => files.findProjectKeys(name, folder) ?? [])[0];
    if (named) return named;
    const places = isElsewhere ? ['.'] : reads.folders;
    const found = places.flatMap((place) => files.listProjectKeys(place, folder, reads.followsLinks));
    const shown = found.find((file) => isElsewhere || !reads.leavesOut(file));
    if (shown) return shown;
  }
  return undefined;
}
