import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWriteFileSync, readJsonFileSync } from '@zorva-agent/shared/utils';
import { compareVersions } from '@zorva-agent/shared/version';
import { readRelease, type Release, VERSION_PATTERN } from './release.ts';

const CHOICE_FILE = 'current.json';

/**
 * The content of `current.json`, which tells the launcher which version to start. Launchers of all ages read this file,
 * so the meaning of its fields must never change.
 */
interface Choice {
  version?: string;
  /** The version that ran before. */
  former?: string;
  /** True if `version` is new and has not started successfully yet. */
  isOnTrial?: boolean;
  /** The versions that could not start. They are not tried again. */
  failed: string[];
}

export interface StartableRelease {
  folder: string;
  release: Release;
  isOnTrial: boolean;
}

/**
 * The user's folder of updates. Each version has a folder with its name, such as "1.2.3". A folder has such a name only
 * while the version in it is complete. It gets the name at the end of the installation, and loses it before the version
 * is removed.
 */
export class Versions {
  readonly folder: string;

  constructor(folder: string) {
    this.folder = folder;
  }

  folderOf(version: string): string {
    return join(this.folder, version);
  }

  /** Returns the update to start, or null if none is newer than the installed release. */
  findNewerThan(installedVersion: string): StartableRelease | null {
    const choice = this.#read();
    for (const version of [choice.version, choice.former]) {
      if (!version || compareVersions(version, installedVersion) <= 0) continue;
      const folder = this.folderOf(version);
      const release = readRelease(folder);
      if (release) return { folder, release, isOnTrial: this.isOnTrial(version) };
    }
    return null;
  }

  switchTo(version: string, former: string): void {
    if (!readRelease(this.folderOf(version))) throw new Error(`Version ${version} is no longer in ${this.folder}`);
    this.#write({ version, former, isOnTrial: true, failed: this.#read().failed });
  }

  isOnTrial(version: string): boolean {
    const choice = this.#read();
    return choice.version === version && choice.isOnTrial === true;
  }

  passTrial(version: string): void {
    if (this.isOnTrial(version)) this.#write({ ...this.#read(), isOnTrial: false });
  }

  failTrial(version: string): void {
    const { former, failed } = this.#read();
    this.#write({ version: former, failed: [...failed, version] });
  }

  hasFailed(version: string): boolean {
    return this.#read().failed.includes(version);
  }

  /**
   * Creates a folder for a download that is not complete yet. If the process is killed, the next `tidy` removes the
   * folder.
   */
  async makeScratch(): Promise<string> {
    const scratch = join(this.folder, `scratch-${randomUUID()}`);
    await mkdir(scratch, { recursive: true, mode: 0o700 });
    return scratch;
  }

  /** Adds a complete release. Moves its folder here and names it after the version. */
  async add(version: string, unpacked: string): Promise<void> {
    await this.#remove(version);
    await rename(unpacked, this.folderOf(version));
  }

  /** Removes old versions. Keeps the running version, the one before it, and those that wait to be installed. */
  async tidy(running: string): Promise<void> {
    const { version, former, failed } = this.#read();
    const isWaiting = (name: string) => compareVersions(name, running) > 0 && !failed.includes(name);
    const isKept = (name: string) => name === running || (name === former && version === running) || isWaiting(name);
    for (const name of await readdir(this.folder).catch(ifMissing([]))) {
      if (name !== CHOICE_FILE && !(VERSION_PATTERN.test(name) && isKept(name))) await this.#remove(name);
    }
  }

  async #remove(name: string): Promise<void> {
    const leaving = join(this.folder, `leaving-${randomUUID()}`);
    await rename(join(this.folder, name), leaving).catch(ifMissing(undefined));
    await rm(leaving, { recursive: true, force: true });
  }

  // Checks the fields without a schema library, because the launcher reads this file at every start, and loading such a
  // library takes too long.
  #read(): Choice {
    const isVersion = (value: unknown): value is string => typeof value === 'string' && VERSION_PATTERN.test(value);
    try {
      const { version, former, isOnTrial, failed } = Object(readJsonFileSync(join(this.folder, CHOICE_FILE)));
      return {
        version: isVersion(version) ? version : undefined,
        former: isVersion(former) ? former : undefined,
        isOnTrial: isOnTrial === true,
        failed: Array.isArray(failed) ? failed.filter(isVersion) : [],
      };
    } catch {
      // The file is missing or damaged. The installed release then starts and downloads its updates again.
      return { failed: [] };
    }
  }

  #write(choice: Choice): void {
    atomicWriteFileSync(join(this.folder, CHOICE_FILE), JSON.stringify(choice), { flush: true });
  }
}

function ifMissing<Value>(value: Value) {
  return (error: NodeJS.ErrnoException): Value => {
    if (error.code === 'ENOENT') return value;
    throw error;
  };
}
