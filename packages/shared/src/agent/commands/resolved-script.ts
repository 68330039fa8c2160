import { existsSync } from 'node:fs';
import { GuardedFiles } from './guarded-files.ts';
import { assignedTexts, possibleTexts, withHiddenNames, type Variables } from './possible-texts.ts';
import { namesIn, readScript, type Script } from './script-words.ts';
import type { Shell } from './syntax.ts';
import { splitExec, withAnyName } from './xargs.ts';

/** A script with all that is needed to find the files that it names. */
export interface ResolvedScript {
  script: Script;
  variables: Variables;
  files: GuardedFiles;
  /** All folders in which the commands could run. There is one more than `MAX_FOLDERS` if some are missing. */
  folders: readonly string[];
  /** Returns the texts to which the shell can expand the words. */
  expand(words: readonly string[]): string[];
  /** Returns all parts of the words that may be paths. */
  namesOf(words: readonly string[]): string[];
}

export const MAX_FOLDERS = 30;
/**
 * The longest command that is parsed outside Explore mode, in characters. The parser would take seconds for a longer
 * one.
 */
const MAX_PARSED = 20_000;

export function resolveScript(command: string, shell: Shell, cwd: string, isExplore: boolean): ResolvedScript {
  const written = readScript(command, shell, isExplore ? Infinity : MAX_PARSED);
  const pipelines = written.pipelines.map((commands) => commands.flatMap(splitExec).map(withAnyName));
  // Outside Explore mode, a command can also write names into a file or a variable, from which any later one reads them.
  const script = { ...written, pipelines: isExplore && shell === 'bash' ? pipelines : [pipelines.flat()] };
  const variables = assignedTexts(command);
  const files = new GuardedFiles(isExplore);
  const expand = (words: readonly string[]) => words.flatMap((word) => possibleTexts(word, variables));
  const calls = script.pipelines.flat().map((call) => expand(call.map(({ text }) => text)));
  return {
    script,
    variables,
    files,
    folders: findFolders(command, calls, cwd, files),
    expand,
    namesOf(words) {
      // In quotes, `$HOME` and `{a,b}` are themselves names of files. So the words count as they are written, too.
      const written = words.flatMap(namesIn);
      // The shell splits the value of a variable at its spaces, so each part can be the name of a file.
      const names = [...new Set([...written, ...expand(written).flatMap(namesIn)])];
      return shell === 'powershell' ? names.map(withHiddenNames) : names;
    },
  };
}

const CHANGES_FOLDER = /^(?:cd|chdir|pushd|sl|set-location)$/i;

/**
 * Returns all folders in which the commands could run, after each `cd` in the text. Unlike `foldersAfter`, this also
 * follows patterns and variables, because a folder that is missing here could hide a read of a key.
 */
function findFolders(command: string, calls: readonly string[][], cwd: string, files: GuardedFiles): string[] {
  let folders = [cwd];
  for (const [index, [program = '', ...targets]] of calls.entries()) {
    if (!CHANGES_FOLDER.test(program)) continue;
    const paths = targets.length > 0 ? targets : ['~'];
    const entered = folders
      .flatMap((folder) => paths.flatMap((path) => files.expand(path, folder)))
      .filter((path) => existsSync(`${path}/.`)); // false for a folder that the user may not enter
    // Only a `cd` at the start surely changes the folder. A later `cd` may be in a subshell or depend on a condition,
    // so the previous folders stay in the list.
    const isCertain = index === 0 && entered.length > 0 && /^\s*\w+\s[^;&|()<>\n]+(?:&&|[;\n])/.test(command);
    folders = [...new Set([...(isCertain ? [] : folders), ...entered])].slice(0, MAX_FOLDERS + 1);
  }
  return folders;
}
