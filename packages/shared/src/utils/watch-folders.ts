import { readdirSync, statSync, unwatchFile, watch, watchFile, type FSWatcher, type Stats } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as eventLoop } from 'node:timers/promises';
import { createLogger } from './debug.ts';
import { isFolder, isFolderEntry } from './folders.ts';

const log = createLogger('utils');

/** How soon a folder is found that comes back. */
const RETURN_CHECK_MS = 1000;
/** So many are opened in a few milliseconds. */
const FOLDERS_AT_ONCE = 50;

/** Whether a folder is watched. "soon" is for those of which there may be thousands: nothing waits for their watches. */
export type Coverage = boolean | 'soon';

/**
 * Tells of every change in a folder and in those folders below it that `covers` accepts, by the changed entry's path
 * relative to the folder, with "/". One save may be told several times. Returns what ends it.
 *
 * One watch for each folder and none for files: ten thousand sessions cost a third of a second and a few megabytes,
 * where watching their files takes seconds and hundreds. It also sees a file that is replaced again and again, which
 * the platform's watch of a whole tree does not.
 *
 * Where a watch begins "soon", what has changed since the process started is told then: it may have been read before.
 *
 * The folder itself may go and come back, with a drive or made anew: then all that is in it is told.
 */
export function watchFolders(
  root: string,
  covers: (relativeFolder: string) => Coverage,
  onChange: (relativePath: string) => void,
): () => void {
  const watchers = new Map<string, FSWatcher>();
  const waiting: string[] = [];
  let isStopped = false;

  /** Tells the entries that `isNews` accepts. Without it nothing is told, and folders that can wait do. */
  const open = (folder: string, isNews?: (path: string) => boolean): void => {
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
      // Listed only now: the watch tells what comes later.
      for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
        const path = folder + entry.name;
        if (isNews?.(path)) onChange(path);
        const coverage = covers(path);
        if (!coverage || !isFolderEntry(join(root, folder), entry)) continue;
        if (coverage === 'soon' && !isNews) waiting.push(`${path}/`);
        else open(`${path}/`, isNews);
      }
    } catch (error) {
      log.debug('Cannot watch', join(root, folder), error);
    }
  };

  const openWaiting = async (): Promise<void> => {
    for (const [index, folder] of waiting.entries()) {
      if (index % FOLDERS_AT_ONCE === 0) await eventLoop();
      if (isStopped) return;
      if (!watchers.has(folder)) open(folder, (path) => hasChangedSinceStart(join(root, path)));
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
    // All of it: some may have been made before its watch began.
    if (isFolder(join(root, folder))) open(folder, () => true);
  };

  const followRoot = (now: Stats, before: Stats): void => {
    if (!isSameFolder(now, before)) follow('');
  };

  open('');
  void openWaiting();
  watchFile(root, { interval: RETURN_CHECK_MS, persistent: false }, followRoot);
  return () => {
    isStopped = true;
    unwatchFile(root, followRoot);
    close('');
  };
}

/** Not by its number: a new folder may get that of the old one, and some network drives change it. */
function isSameFolder(a: Stats, b: Stats): boolean {
  return a.dev === b.dev && a.birthtimeMs === b.birthtimeMs;
}

/** Not by the time of its content, which a copy may take over from its original. */
function hasChangedSinceStart(path: string): boolean {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats !== undefined && stats.ctimeMs >= performance.timeOrigin;
}
