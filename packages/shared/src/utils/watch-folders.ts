import { readdirSync, statSync, unwatchFile, watch, watchFile, type FSWatcher, type Stats } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as eventLoop } from 'node:timers/promises';
import { createLogger } from './debug.ts';
import { isFolder, isFolderEntry } from './folders.ts';

const log = createLogger('utils');

/** How often `watchFolders` checks whether a missing root folder exists again. */
export const RETURN_CHECK_MS = 1000;
/**
 * The number of folders with the coverage "soon" whose watches are opened without a pause. This takes a few
 * milliseconds. Other work can continue in the pauses.
 */
const FOLDERS_AT_ONCE = 50;

/**
 * Whether a folder is watched. "soon" is for folders that may exist in thousands: their watches are opened later, in
 * the background.
 */
export type Coverage = boolean | 'soon';

/**
 * Watches a folder, and the folders below it that `covers` accepts. Calls `onChange` with the path of each changed file
 * or folder, relative to the root folder, such as "sources/github/guide.md". May report the same change several times.
 * Returns a function that stops watching.
 *
 * - Watches only folders, and not each file. For ten thousand sessions this takes a third of a second and a few
 *   megabytes. Watching their files would take seconds and hundreds of megabytes.
 * - Does not use the recursive watch of the platform, because it misses some changes of a file that is replaced again
 *   and again.
 * - Begins to watch a folder with the coverage "soon" a little later. Then reports everything in it that has changed
 *   since the process started, because the caller may have read the old content before.
 * - The root folder may disappear and return, for example with its drive. When it returns, reports everything in it.
 */
export function watchFolders(
  root: string,
  covers: (relativeFolder: string) => Coverage,
  onChange: (relativePath: string) => void,
): () => void {
  const watchers = new Map<string, FSWatcher>();
  const waiting: string[] = [];
  let isStopped = false;

  /**
   * Opens a watch for the folder and the covered folders in it. Also reports each existing entry for which `isNews`
   * returns true. `isNews` is missing at the first start. Then no entry is reported, and folders with the coverage
   * "soon" are opened later, by `openWaiting`.
   */
  const open = (folder: string, isNews?: (path: string) => boolean): void => {
    try {
      const watcher = watch(join(root, folder), (kind, name) => {
        if (name === null) return;
        const path = folder + name;
        // The event "rename" means that the entry was created, deleted or replaced. If the entry is a folder to watch,
        // its old watch no longer works, so `follow` opens a new one.
        if (kind === 'rename' && covers(path)) follow(`${path}/`);
        onChange(path);
      });
      watcher.on('error', (error) => {
        log.debug('Stopped watching', join(root, folder), error);
        close(folder);
      });
      watchers.set(folder, watcher);
      // Lists the folder after the watch has started, so that no change is missed.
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
    // Some entries may have been created before the new watch began, so all entries are reported.
    if (isFolder(join(root, folder))) open(folder, () => true);
  };

  const followRoot = (now: Stats, before: Stats): void => {
    // If the folder was missing, `before` describes the folder as it was before that.
    if (!watchers.has('') || !isSameFolder(now, before)) follow('');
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

/**
 * Whether both are the same folder. Compares the creation time and not the inode number, because a new folder may get
 * the number of a deleted one, and some network drives change it.
 */
function isSameFolder(a: Stats, b: Stats): boolean {
  return a.dev === b.dev && a.birthtimeMs === b.birthtimeMs;
}

/**
 * Whether the file or folder has changed since this process started. Checks `ctimeMs`, because a copied file may keep
 * the modification time of its original.
 */
function hasChangedSinceStart(path: string): boolean {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats !== undefined && stats.ctimeMs >= performance.timeOrigin;
}
