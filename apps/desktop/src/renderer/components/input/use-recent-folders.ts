import { atom, useAtom, useAtomValue } from 'jotai';
import * as z from 'zod';
import { storedAtom } from '@/atoms/stored.ts';
import { KEYS } from '@/lib/local-storage.ts';
import { addRecentDir } from './folders.ts';

const recentFoldersAtom = storedAtom(KEYS.recentWorkingDirs, z.array(z.string()), []);

/**
 * The path of the home folder. It is empty until the main process has sent the path, and other paths are shown in full
 * until then.
 */
const homeDirAtom = atom('');
homeDirAtom.onMount = (set) => {
  window.appBridge.getHomeDir().then(set, (error: unknown) => console.error('Failed to find the home folder:', error));
};

/** Returns the recent working directories, and a function that chooses one and moves it to the front. */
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
