import { relative } from 'node:path';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { paths } from '../../utils/index.ts';
import { ANY_TEXT } from './possible-texts.ts';
import { resolveScript } from './resolved-script.ts';
import type { Shell } from './syntax.ts';

/**
 * Finds links in a folder that a command names and that lead out of the folder, because their names do not show which
 * file the command reads or changes. Returns the file for each link.
 */
export function findLinksOutside(command: string, shell: Shell, cwd: string): Map<string, string> {
  const { script, files, folders, namesOf } = resolveScript(command, shell, cwd, false);
  const words = script.words.filter((word) => !word.includes('\n')); // leaves out texts, such as a here-document
  // A part that is unknown before the command runs, such as `$?`, would match every link.
  const names = namesOf(words).filter((name) => !name.includes(ANY_TEXT));
  const named = folders.flatMap((folder) => names.flatMap((name) => files.expand(name, folder)));
  const realFolders = paths.findFiles(cwd);
  const isOutside = (file: string) => !realFolders.some((folder) => pathStartsWith(file, folder));
  return new Map(
    named
      .filter((path) => pathStartsWith(path, cwd))
      .flatMap((path) =>
        paths
          .findFiles(path)
          .filter(isOutside)
          .map((file) => [relative(cwd, path), file]),
      ),
  );
}
