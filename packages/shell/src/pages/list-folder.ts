import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { FolderListing } from '../types.ts';

/** For the folder picker. Fails with a text that it can show. */
export async function listFolder(folder: string): Promise<FolderListing> {
  const path = resolve(homedir(), folder);
  const entries = await readdir(path, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    throw new Error(error.code === 'ENOENT' ? 'フォルダーが見つかりません。' : 'このフォルダーは開けません。');
  });
  const isFolder = await Promise.all(
    entries.map((entry) =>
      entry.isSymbolicLink()
        ? stat(join(path, entry.name)).then(
            (target) => target.isDirectory(),
            () => false,
          ) // leads nowhere
        : entry.isDirectory(),
    ),
  );
  const names = entries.filter(({ name }, at) => isFolder[at] && !name.startsWith('.')).map(({ name }) => name);
  const parent = dirname(path);
  return {
    path,
    parent: parent === path ? null : parent,
    folders: names.sort(new Intl.Collator(undefined, { numeric: true }).compare),
  };
}
