import { clearDismissedUpdateVersion, getDismissedUpdateVersion } from '@zorva-agent/shared/config';
import { createLogger } from '@zorva-agent/shared/utils';
import { compareVersions, getAppVersion } from '@zorva-agent/shared/version';
import type { UpdateInfo } from '../../shared/records.ts';
import { download, fetchManifest, isDownloaded } from './download.ts';
import type { Manifest } from './manifest.ts';
import type { Feed, Release } from './release.ts';
import type { Versions } from './versions.ts';

const log = createLogger('updates');

interface UpdaterOptions {
  /** The running release, or null if the application runs from its source code. */
  release: Release | null;
  versions: Versions;
  onChange(info: UpdateInfo): void;
  onProgress(percent: number): void;
  /** Quits the application. If `isUpdating` returns true, the application starts again. */
  quit(): unknown;
}

export type UpdateOnLaunchResult =
  | { action: 'none' }
  | { action: 'skipped'; reason: 'dismissed'; version: string | null }
  | { action: 'ready' | 'downloading'; version: string | null };

/** Finds, downloads and installs newer releases. Stores the state of the updates, which the windows show. */
export class Updater {
  readonly #options: UpdaterOptions;
  #info: UpdateInfo;
  /** The downloaded version that can be installed. */
  #readyVersion: string | null = null;
  #checking: Promise<UpdateInfo> | undefined;
  #tidying: Promise<void> | undefined;

  constructor(options: UpdaterOptions) {
    this.#options = options;
    this.#info = {
      available: false,
      currentVersion: options.release?.version ?? getAppVersion(),
      latestVersion: null,
      downloadState: 'idle',
      downloadProgress: 0,
    };
  }

  getUpdateInfo(): UpdateInfo {
    return { ...this.#info };
  }

  isUpdating(): boolean {
    return this.#info.downloadState === 'installing';
  }

  /**
   * Call this when the application has started successfully. If this was the first start of a new version, the launcher
   * then keeps using that version.
   */
  confirmStart(): void {
    const { release, versions } = this.#options;
    if (release) versions.passTrial(release.version);
  }

  async checkForUpdatesOnLaunch(): Promise<UpdateOnLaunchResult> {
    await this.#tidy();
    if (!this.#options.release?.feed) return { action: 'none' };
    log.info('Checking for updates on launch...');
    const { available, latestVersion: version, downloadState } = await this.checkForUpdates();
    if (!available) return { action: 'none' };
    if (getDismissedUpdateVersion() === version) {
      log.info(`Update ${version} was dismissed, skipping notification`);
      return { action: 'skipped', reason: 'dismissed', version };
    }
    return { action: downloadState === 'ready' ? 'ready' : 'downloading', version };
  }

  /** Resolves when it is known whether there is an update. The download then continues in the background. Never fails. */
  checkForUpdates(): Promise<UpdateInfo> {
    return (this.#checking ??= this.#check()
      .catch((error: unknown) => this.#fail('Check failed', error))
      .then(() => {
        this.#checking = undefined;
        return this.getUpdateInfo();
      }));
  }

  installUpdate(): void {
    if (this.#info.downloadState !== 'ready') throw new Error('No update ready to install');
    log.info('Installing update and restarting...');
    this.#change({ downloadState: 'installing' });
    try {
      clearDismissedUpdateVersion();
      this.switchToReadyUpdate();
    } catch (error) {
      log.error('quitAndInstall failed:', error);
      this.#change({ downloadState: 'error' });
      throw error;
    }
    this.#options.quit();
  }

  /** Call this if the application does not quit after all. The next start then runs the new version. */
  stayRunning(): void {
    if (this.isUpdating()) this.#change({ downloadState: 'ready' });
  }

  /** Makes the launcher start the downloaded update next time, if there is one. */
  switchToReadyUpdate(): void {
    const version = this.#readyVersion;
    this.#readyVersion = null; // reset first, because `switchTo` throws if the version no longer exists
    if (version) this.#options.versions.switchTo(version, this.#info.currentVersion);
  }

  async #check(): Promise<void> {
    const { release, versions } = this.#options;
    if (!release) throw new Error('ソースから起動しているため、アップデートできません。');
    if (!release.feed) throw new Error('このリリースにはアップデートの配信元がありません。');
    if (this.#info.downloadState === 'downloading' || this.isUpdating()) return;

    log.info('Checking for updates...');
    await this.#tidy();
    const manifest = await fetchManifest(release.feed);
    const { version } = manifest;
    const isOffered = compareVersions(version, release.version) > 0 && !versions.hasFailed(version);
    const isThere = isOffered && (await isDownloaded(manifest, versions));
    if (this.isUpdating()) return;
    if (!isOffered) {
      log.info(`Already up to date (${version})`);
      this.#readyVersion = null;
      return this.#change({ available: false, latestVersion: version, downloadState: 'idle', error: undefined });
    }
    log.info(`Update available: ${release.version} → ${version}`);
    if (isThere) this.#offer(version);
    else void this.#download(release.feed, manifest);
  }

  async #download(feed: Feed, manifest: Manifest): Promise<void> {
    const { version: latestVersion } = manifest;
    this.#change({
      available: true,
      latestVersion,
      downloadState: 'downloading',
      downloadProgress: 0,
      error: undefined,
    });
    try {
      await download(feed, manifest, this.#options.versions, (percent) => {
        const downloadProgress = Math.round(percent);
        if (downloadProgress !== this.#info.downloadProgress) this.#change({ downloadProgress });
      });
      log.info(`Update downloaded: v${latestVersion}`);
      this.#offer(latestVersion);
    } catch (error) {
      this.#fail('Error', error);
    }
  }

  #offer(version: string, error?: string): void {
    this.#readyVersion = version;
    this.#change({ available: true, latestVersion: version, downloadState: 'ready', downloadProgress: 100, error });
  }

  /**
   * Stores a failure, which the windows show. A downloaded update can still be installed, because this needs no
   * network.
   */
  #fail(what: string, failure: unknown): void {
    log.error(`${what}:`, failure);
    const error = failure instanceof Error ? failure.message : 'Check failed';
    if (this.#readyVersion) this.#offer(this.#readyVersion, error);
    else if (!this.isUpdating()) this.#change({ downloadState: 'error', error });
  }

  #change(fields: Partial<UpdateInfo>): void {
    this.#info = { ...this.#info, ...fields };
    if (fields.downloadState) this.#options.onChange(this.getUpdateInfo());
    else this.#options.onProgress(this.#info.downloadProgress);
  }

  /**
   * Removes old versions and unfinished downloads, once for each run of the application. A new download must wait until
   * this has ended, because otherwise its folder would be removed too.
   */
  async #tidy(): Promise<void> {
    const { release, versions } = this.#options;
    if (!release) return;
    await (this.#tidying ??= versions
      .tidy(release.version)
      .catch((error: unknown) => log.warn('Failed to remove old versions:', error)));
  }
}
