import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { FolderListing } from '../types.ts';

/**
 * Lists the folders inside `folder` for the folder picker. If `isNew` is set, creates `folder` first. If this fails,
 * the picker shows the error's message to the person.
 */
export async function listFolder(folder: string, isNew: boolean): Promise<FolderListing> {
  const path = resolve(homedir(), folder);
  if (isNew) {
    await mkdir(path).catch((error: NodeJS.ErrnoException) => {
      throw new Error(
        error.code === 'EEXIST' ? '同じ名前のものがすでにあります。' : 'ここにはフォルダーを作れません。',
      );
    });
  }
  const entries = await readdir(path, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    throw new Error(error.code === 'ENOENT' ? 'フォルダーが見つかりません。' : 'このフォルダーは開けません。');
  });
  const isFolder = await Promise.all(
    entries.map((entry) =>
      entry.isSymbolicLink()
        ? stat(join(path, entry.name)).then(
            (target) => target.isDirectory(),
            () => false, // the link's target does not exist
          )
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
