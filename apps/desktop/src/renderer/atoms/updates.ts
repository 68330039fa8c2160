import { explainFailure } from '@zorva-agent/core/utils';
import { atom } from 'jotai';
import { toast } from 'sonner';
import type { UpdateInfo } from '../../shared/types.ts';
import { store } from './store.ts';

export const UPDATE_TOAST_ID = 'update-available';

/** The state of updates. While a component uses it, a toast announces an update that is ready. */
export const updateInfoAtom = atom<UpdateInfo | null>(null);

updateInfoAtom.onMount = (setInfo) => {
  const { appBridge } = window;
  const take = (info: UpdateInfo) => {
    setInfo(info);
    announce(info).catch(logUnknownState);
  };
  appBridge.getUpdateInfo().then(take, logUnknownState);
  const endings = [
    appBridge.onUpdateAvailable(take),
    appBridge.onUpdateDownloadProgress((downloadProgress) => setInfo((info) => info && { ...info, downloadProgress })),
  ];
  return () => endings.forEach((end) => end());
};

let announcedVersion: string | undefined;

/** Checks for updates when the user asks for it. Always shows a result, even for a version that the user has dismissed. */
export async function checkForUpdates(): Promise<void> {
  try {
    const info = await window.appBridge.checkForUpdates();
    store.set(updateInfoAtom, info);
    if (info.downloadState === 'error') throw new Error(info.error);
    const version = readyVersion(info);
    if (version) showUpdateToast(version);
    if (info.available) return;
    toast.success("You're up to date", {
      description: `Version ${info.currentVersion} is the latest.`,
      duration: 3000,
    });
  } catch (error) {
    console.error('[useUpdateChecker] Check failed:', error);
    toast.error('Failed to check for updates', { description: explainFailure(error) });
  }
}

export async function installUpdate(): Promise<void> {
  // Closing the toast calls its `onDismiss`, which stores `announcedVersion` as an update that the user does not want.
  // So this version is removed first.
  announcedVersion = undefined;
  toast.dismiss(UPDATE_TOAST_ID);
  toast.info('Installing update...', { description: 'The app will restart automatically.', duration: 5000 });
  try {
    await window.appBridge.installUpdate();
  } catch (error) {
    console.error('[useUpdateChecker] Install failed:', error);
    toast.error('Failed to install update', { description: explainFailure(error) });
  }
}

async function announce(info: UpdateInfo): Promise<void> {
  const version = readyVersion(info);
  if (!version || version === (await window.appBridge.getDismissedUpdateVersion())) return;
  if (version !== announcedVersion) showUpdateToast(version);
}

function showUpdateToast(version: string): void {
  announcedVersion = version;
  toast.info(`Update v${version} ready`, {
    id: UPDATE_TOAST_ID,
    description: 'Restart to apply the update.',
    duration: 10_000,
    action: { label: 'Restart', onClick: () => void installUpdate() },
    onDismiss: () => announcedVersion === version && void window.appBridge.dismissUpdate(version),
  });
}

function readyVersion({ available, downloadState, latestVersion }: UpdateInfo): string | null {
  return available && downloadState === 'ready' ? latestVersion : null;
}

function logUnknownState(error: unknown): void {
  console.warn('[useUpdateChecker] The state of updates is not known:', error);
}
