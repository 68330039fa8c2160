import { isSecretExpansion, showsSecretVariables } from './environment-reads.ts';
import { readsOf } from './file-reads.ts';
import type { GuardedFiles } from './guarded-files.ts';
import { ANY_TEXT, possibleTexts, type Variables } from './possible-texts.ts';
import type { Shell } from './redirections.ts';
import { namesIn, type Script, type ShellWord } from './script-words.ts';

/** What would be read, and the words that say so. Only Explore mode guards a project's keys and the environment. */
export type GuardedRead =
  | { kind: 'keys' | 'environment'; words: string }
  | { kind: 'project keys'; words: string; file: string };

interface Surroundings {
  files: GuardedFiles;
  /** Where the commands may run. */
  folders: readonly string[];
  variables: Variables;
  shell: Shell;
  /** What `xargs` replaces by each name. */
  marker?: string;
  /** Whether a command reads the files whose names another one lists. */
  listsFiles: boolean;
}

/** Whether a script shows keys from the environment or from a project's files. */
export function findExploreRead(script: Script, surroundings: Surroundings): GuardedRead | null {
  const expansion = script.expansions.find(isSecretExpansion);
  if (expansion) return { kind: 'environment', words: expansion };
  for (const command of [...script.commands, [{ text: '<', isExact: true }, ...script.inputs]]) {
    const words = command.map(({ text }) => text).join(' ');
    const call = command.flatMap((word) => fillIn(word, surroundings.variables));
    if (showsSecretVariables(call, surroundings.shell)) return { kind: 'environment', words };
    const patterns = new Set(
      command.filter(({ isExact }) => !isExact).flatMap((word) => fillIn(word, surroundings.variables)),
    );
    // A pattern can stand for several words. Then `grep` looks for the first, and reads the others.
    const longer = call.flatMap((word) => (patterns.has(word) && WILDCARD.test(word) ? [word, word] : [word]));
    const file =
      findProjectKeys(call, patterns, surroundings) ??
      (longer.length > call.length ? findProjectKeys(longer, patterns, surroundings) : undefined);
    if (file) return { kind: 'project keys', words, file };
  }
  return null;
}

const WILDCARD = /[*?[]/;

function fillIn({ text, isExact }: ShellWord, variables: Variables): string[] {
  return isExact ? [text] : possibleTexts(text, variables);
}

/** `patterns` are the words of which the shell makes something else. */
function findProjectKeys(
  call: readonly string[],
  patterns: ReadonlySet<string>,
  { files, folders, shell, marker, listsFiles }: Surroundings,
): string | undefined {
  const isPowerShell = shell === 'powershell';
  const reads = readsOf(isPowerShell && call[0] === 'ls' ? ['dir', ...call.slice(1)] : call, listsFiles);
  const names = reads.files
    // Alone, the marker stands for names that the command before has listed.
    .filter((text) => text !== marker)
    .flatMap((text) => namesIn(text).filter((name) => isPowerShell || patterns.has(text) || !WILDCARD.test(name)))
    .map((name) => (marker ? name.replaceAll(marker, ANY_TEXT) : name))
    // There, patterns also find names that begin with a dot.
    .map((name) => (isPowerShell ? name.replace(/(?<=^|\/)(?=[*?[])/g, ANY_TEXT) : name));
  // Another folder may have committed a file whose name here is that of the user's own.
  const isElsewhere = listsFiles && folders.length > 1 && call[0] === 'git';
  for (const folder of folders) {
    const named = names.flatMap((name) => files.findProjectKeys(name, folder) ?? [])[0];
    if (named) return named;
    const places = isElsewhere ? ['.'] : reads.folders;
    const found = places.flatMap((place) => files.listProjectKeys(place, folder, reads.followsLinks));
    const shown = found.find((file) => isElsewhere || !reads.leavesOut(file));
    if (shown) return shown;
  }
  return undefined;
}
