/*
 * Turns the shared update information into simple values for components. While there is no
 * information, the flags are false and the progress is 0.
 */
import { useAtomValue } from 'jotai';
import { checkForUpdates, installUpdate, updateInfoAtom } from '@/atoms/updates.ts';

export function useUpdateChecker() {
  const updateInfo = useAtomValue(updateInfoAtom);
  return {
    updateInfo,
    updateAvailable: updateInfo?.available ?? false,
    isDownloading: updateInfo?.downloadState === 'downloading',
    isReadyToInstall: updateInfo?.downloadState === 'ready',
    downloadProgress: updateInfo?.downloadProgress ?? 0,
    checkForUpdates,
    installUpdate,
  };
}
