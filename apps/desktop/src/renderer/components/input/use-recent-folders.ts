import { atom, useAtom, useAtomValue } from 'jotai';
import * as z from 'zod';
import { storedAtom } from '@/atoms/stored.ts';
import { KEYS } from '@/lib/local-storage.ts';
import { addRecentDir } from './folders.ts';

const recentFoldersAtom = storedAtom(KEYS.recentWorkingDirs, z.array(z.string()), []);

/** Empty until it is known: paths are shown in full then. */
const homeDirAtom = atom('');
homeDirAtom.onMount = (set) => {
  window.appBridge.getHomeDir().then(set, (error: unknown) => console.error('Failed to find the home folder:', error));
};

/** The working directories that were used last, and the way to choose one, which makes it the first. */
export function useRecentFolders(onWorkingDirectoryChange?: (path: string) => void) {
  const [recentFolders, setRecentFolders] = useAtom(recentFoldersAtom);
  const homeDir = useAtomValue(homeDirAtom);

  function onSelectFolder(path: string) {
    if (!onWorkingDirectoryChange) return;
    setRecentFolders((recent) => addRecentDir(recent, path));
    onWorkingDirectoryChange(path);
  }

  return { recentFolders, homeDir, onSelectFolder };
}
