import { readdirSync, unwatchFile, watch, watchFile, type FSWatcher, type Stats } from 'node:fs';
import { join } from 'node:path';
import { createLogger } from './debug.ts';
import { isFolder, listFolders } from './folders.ts';

const log = createLogger('utils');

/** How soon a folder is found that comes back. */
const RETURN_CHECK_MS = 1000;

/**
 * Tells of every change in a folder and in those folders below it that `covers` accepts, by the changed entry's path
 * relative to the folder, with "/". One save may be told several times. Returns what ends it.
 *
 * One watch for each folder and none for files: ten thousand sessions cost a third of a second and a few megabytes,
 * where watching their files takes seconds and hundreds. It also sees a file that is replaced again and again, which
 * the platform's watch of a whole tree does not.
 *
 * The folder itself may go and come back, with a drive or made anew: then all that is in it is told.
 */
export function watchFolders(
  root: string,
  covers: (relativeFolder: string) => boolean,
  onChange: (relativePath: string) => void,
): () => void {
  const watchers = new Map<string, FSWatcher>();

  const open = (folder: string): void => {
    try {
      const watcher = watch(join(root, folder), (kind, name) => {
        if (name === null) return;
        const path = folder + name;
        // A folder that came, went or was replaced.
        if (kind === 'rename' && covers(path)) follow(`${path}/`);
        onChange(path);
      });
      watcher.on('error', (error) => {
        log.debug('Stopped watching', join(root, folder), error);
        close(folder);
      });
      watchers.set(folder, watcher);
      for (const name of listFolders(join(root, folder))) if (covers(folder + name)) open(`${folder + name}/`);
    } catch (error) {
      log.debug('Cannot watch', join(root, folder), error);
    }
  };

  const close = (folder: string): void => {
    for (const [path, watcher] of watchers) {
      if (!path.startsWith(folder)) continue;
      watcher.close();
      watchers.delete(path);
    }
  };

  const follow = (folder: string): void => {
    close(folder);
    if (!isFolder(join(root, folder))) return;
    open(folder);
    // What was made in it before its watch began.
    for (const path of watchers.keys()) if (path.startsWith(folder)) tellEntries(path);
  };

  const tellEntries = (folder: string): void => {
    try {
      for (const name of readdirSync(join(root, folder))) onChange(folder + name);
    } catch (error) {
      log.debug('Gone again:', join(root, folder), error);
    }
  };

  const followRoot = (now: Stats, before: Stats): void => {
    if (!isSameFolder(now, before)) follow('');
  };

  open('');
  watchFile(root, { interval: RETURN_CHECK_MS, persistent: false }, followRoot);
  return () => {
    unwatchFile(root, followRoot);
    close('');
  };
}

/** Not by its number: a new folder may get that of the old one, and some network drives change it. */
function isSameFolder(a: Stats, b: Stats): boolean {
  return a.dev === b.dev && a.birthtimeMs === b.birthtimeMs;
}
