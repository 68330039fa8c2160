import { watchFolders } from '../utils/index.ts';

interface SharedWatch {
  listeners: Set<(relativePath: string) => void>;
  stop: () => void;
}

const watches = new Map<string, SharedWatch>();

/** One watch of a folder serves everyone who wants it: all workspaces' watchers look at the configuration's. Answers what ends it. */
export function watchShared(
  folder: string,
  covers: (relativeFolder: string) => boolean,
  onChange: (relativePath: string) => void,
): () => void {
  const shared = watches.get(folder) ?? start(folder, covers);
  // Each has an entry of its own, also when the same function comes twice.
  const listener = (path: string) => onChange(path);
  shared.listeners.add(listener);
  return () => {
    shared.listeners.delete(listener);
    if (shared.listeners.size > 0 || watches.get(folder) !== shared) return;
    watches.delete(folder);
    shared.stop();
  };
}

function start(folder: string, covers: (relativeFolder: string) => boolean): SharedWatch {
  const listeners: SharedWatch['listeners'] = new Set();
  const stop = watchFolders(folder, covers, (path) => {
    for (const listener of listeners) listener(path);
  });
  const shared = { listeners, stop };
  watches.set(folder, shared);
  return shared;
}
