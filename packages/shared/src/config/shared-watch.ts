import { type Coverage, watchFolders } from '../utils/index.ts';

interface SharedWatch {
  listeners: Set<(relativePath: string) => void>;
  stop: () => void;
}

const watches = new Map<string, SharedWatch>();

/**
 * Watches a folder, and returns a function that stops watching. Callers with the same folder share one watch. The
 * configuration folder has many callers, because the watcher of every workspace watches it.
 */
export function watchShared(
  folder: string,
  covers: (relativeFolder: string) => Coverage,
  onChange: (relativePath: string) => void,
): () => void {
  const shared = watches.get(folder) ?? start(folder, covers);
  // Creates a new function for each call, because the set would store the same `onChange` only once.
  const listener = (path: string) => onChange(path);
  shared.listeners.add(listener);
  return () => {
    shared.listeners.delete(listener);
    if (shared.listeners.size > 0 || watches.get(folder) !== shared) return;
    watches.delete(folder);
    shared.stop();
  };
}

function start(folder: string, covers: (relativeFolder: string) => Coverage): SharedWatch {
  const listeners: SharedWatch['listeners'] = new Set();
  const stop = watchFolders(folder, covers, (path) => {
    for (const listener of listeners) listener(path);
  });
  const shared = { listeners, stop };
  watches.set(folder, shared);
  return shared;
}
