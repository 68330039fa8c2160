import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { SessionFile } from '../../shared/records.ts';
import { orElse } from './replies.ts';

/**
 * Lists a folder with all its subfolders. Folders come first, and entries are sorted by name. Leaves out hidden
 * entries, entries for which `shows` returns false, and entries that cannot be read. Does not follow symbolic links to
 * folders.
 */
export async function scanDirectory(
  folder: string,
  shows: (entry: SessionFile) => boolean = () => true,
): Promise<SessionFile[]> {
  const entries = await orElse([], 'Cannot list a folder', () => readdir(folder, { withFileTypes: true }));
  const read = entries
    .filter(({ name }) => !name.startsWith('.'))
    .map((entry) =>
      orElse(null, 'Cannot list a file', async (): Promise<SessionFile> => {
        const { name } = entry;
        const path = join(folder, name);
        return entry.isDirectory()
          ? { name, path, type: 'directory', children: await scanDirectory(path, shows) }
          : { name, path, type: 'file', size: (await stat(path)).size };
      }),
    );
  return (await Promise.all(read))
    .flatMap((entry) => (entry && shows(entry) ? [entry] : []))
    .toSorted((a, b) => (a.type === b.type ? a.name.localeCompare(b.name) : a.type === 'directory' ? -1 : 1));
}
