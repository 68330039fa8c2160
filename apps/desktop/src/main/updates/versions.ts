import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { atomicWriteFileSync, readJsonFileSync } from '@zorva-agent/shared/utils';
import { compareVersions } from '@zorva-agent/shared/version';
import { readRelease, type Release, VERSION_PATTERN } from './release.ts';

const CHOICE_FILE = 'current.json';

/**
 * The content of `current.json`, which says which version to start. Old and new launchers read this file, so the
 * meaning of its fields must never change.
 */
interface Choice {
  version?: string;
  /** The version that ran before. */
  former?: string;
  /** `version` has never finished a start. */
  isOnTrial?: boolean;
  /** The versions that could not start. */
  failed: string[];
}

export interface StartableRelease {
  folder: string;
  release: Release;
  isOnTrial: boolean;
}

/**
 * The user's folder of updates. It contains each version in a folder such as "1.2.3". This folder is always complete,
 * because it gets its name at the end of the installation, and loses it at the beginning of the removal.
 */
export class Versions {
  readonly folder: string;

  constructor(folder: string) {
    this.folder = folder;
  }

  folderOf(version: string): string {
    return join(this.folder, version);
  }

  /** The update to start, or null when the installed release is as new. */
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

  /** Creates a folder for unfinished work. If the process is killed, the next `tidy` removes it. */
  async makeScratch(): Promise<string> {
    const scratch = join(this.folder, `scratch-${randomUUID()}`);
    await mkdir(scratch, { recursive: true, mode: 0o700 });
    return scratch;
  }

  /** Adds a complete release, by renaming its folder to the version. */
  async add(version: string, unpacked: string): Promise<void> {
    await this.#remove(version);
    await rename(unpacked, this.folderOf(version));
  }

  /** Removes all versions but the running one, the one before it, and those that wait to be installed. */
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

  // Checked without a schema library, because the launcher reads this at every start and has no time to load one.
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
      return { failed: [] }; // missing or damaged: the installed release starts, and updates itself anew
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
