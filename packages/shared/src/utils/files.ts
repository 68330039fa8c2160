import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import * as fsAsync from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { createLogger } from './debug.ts';
import { ensureFolder } from './folders.ts';
import { followLinks } from './links.ts';

const log = createLogger('utils');

// Writes the application's files in such a way that a reader always finds either the whole old content or the whole new
// content.

interface WriteOptions {
  /** The mode of a new file. An existing file keeps its mode. */
  mode?: number;
  /** Waits until the disk has stored the new content before the old file is replaced. Used for keys and settings. */
  flush?: boolean;
  /** A fixed name for the temporary file. Without it, each write uses a new name. */
  temporaryName?: string;
  /**
   * Reads the old file to check it. If this function throws, a copy of the old file is kept, because the new content
   * may lack parts of the old one.
   */
  readOld?: (file: string) => unknown;
  /**
   * Receives the path of the finished temporary file right before this file replaces the old one. If the function
   * throws, the old file stays.
   */
  beforeReplacing?: (temporary: string) => void;
}

/**
 * Writes a temporary file and then renames it over the old one. The folder must exist. Returns the path where a damaged
 * old file was kept, or null.
 */
export function atomicWriteFileSync(
  file: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): string | null {
  const { target, temporary, mode } = planWrite(file, options);
  try {
    fs.rmSync(temporary, { force: true });
    fs.writeFileSync(temporary, content, { flag: 'wx', mode, flush: options.flush });
    // Sets the mode again, because the process's umask may have removed some permissions from the new file.
    if (mode !== undefined) fs.chmodSync(temporary, mode);
    const keptFile = options.readOld ? keepDamagedFile(target, options.readOld, linkOrMove) : null;
    options.beforeReplacing?.(temporary);
    retrySync(() => fs.renameSync(temporary, target));
    return keptFile;
  } catch (error) {
    fs.rmSync(temporary, { force: true });
    throw error;
  }
}

/** Like `atomicWriteFileSync`, but without blocking the event loop. */
export async function atomicWriteFile(
  file: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<string | null> {
  const { target, temporary, mode } = planWrite(file, options);
  try {
    await fsAsync.rm(temporary, { force: true });
    await fsAsync.writeFile(temporary, content, { flag: 'wx', mode, flush: options.flush });
    if (mode !== undefined) await fsAsync.chmod(temporary, mode);
    const keptFile = options.readOld ? keepDamagedFile(target, options.readOld, linkOrMove) : null;
    options.beforeReplacing?.(temporary);
    await retry(() => fsAsync.rename(temporary, target));
    return keptFile;
  } catch (error) {
    await fsAsync.rm(temporary, { force: true });
    throw error;
  }
}

/**
 * Writes a configuration file. Creates its folder if necessary, but no parent folder. Keeps a damaged old file beside
 * the new one.
 */
export function writeJsonFileSync(file: string, value: unknown, options: WriteOptions = {}): string | null {
  ensureFolder(dirname(file));
  removeLeftovers(findTarget(file));
  return atomicWriteFileSync(file, JSON.stringify(value, null, 2), {
    flush: true,
    readOld: readJsonFileSync,
    ...options,
  });
}

/** Throws if the file is missing, unreadable or malformed. */
export function readJsonFileSync(file: string): unknown {
  return safeJsonParse(fs.readFileSync(file, 'utf8'));
}

/** Parses JSON. Accepts a byte-order mark at the beginning, which some editors write. */
export function safeJsonParse(text: string): unknown {
  return JSON.parse(stripBom(text));
}

export function stripBom(text: string): string {
  return text.startsWith('\uFEFF') ? text.slice(1) : text;
}

/**
 * Moves a damaged file to `<name>.broken-<time>`, because it may contain work that a person can recover. Call this
 * before replacing the file. Returns the new path, or null if the file is missing or undamaged.
 */
export function keepDamagedFile(
  file: string,
  read: (file: string) => unknown,
  keep: (from: string, to: string) => void = fs.renameSync,
): string | null {
  if (!fs.existsSync(file)) return null;
  try {
    read(file);
    return null;
  } catch {
    const target = findTarget(file);
    const kept = `${target}.broken-${Date.now()}`;
    keep(target, kept);
    log.error(`${file} cannot be read and is about to be replaced. Kept as ${kept}`);
    return kept;
  }
}

/**
 * Only temporary files older than this are removed. A younger one may belong to another process that is still writing.
 */
const LEFTOVER_AGE_MS = 60_000;
const clearedFiles = new Set<string>();

/**
 * Removes the temporary files of earlier writes that were killed. Runs only before this process's first write to the
 * file.
 */
function removeLeftovers(file: string): void {
  if (clearedFiles.has(file)) return;
  clearedFiles.add(file);
  try {
    for (const name of fs.readdirSync(dirname(file))) {
      const path = join(dirname(file), name);
      const isLeftover = name.replace(/\.[\da-f]{12}\.tmp$/, '/') === `${basename(file)}/`;
      if (isLeftover && Date.now() - fs.statSync(path).mtimeMs > LEFTOVER_AGE_MS) fs.rmSync(path);
    }
  } catch {
    // The remaining files only waste space, and the next start tries to remove them again.
  }
}

/**
 * Keeps the old file under a second name. Uses a hard link, so that the file also stays in its place until the new one
 * replaces it. If the disk supports no hard links, the file is moved.
 */
function linkOrMove(from: string, to: string): void {
  try {
    fs.linkSync(from, to);
  } catch {
    fs.renameSync(from, to);
  }
}

/**
 * Removes the file if it is a symbolic link. Call this before writing into a folder that may come from a stranger, because
 * the link could lead to any file of the user.
 */
export function removeLink(file: string): void {
  if (fs.lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) fs.rmSync(file, { force: true });
}

/** Returns the file that a symbolic link points to, because writing must not replace the link itself. */
function findTarget(file: string): string {
  const target = followLinks(file);
  if (target === null) throw new Error(`Too many links: ${file}`);
  return target;
}

function planWrite(file: string, options: WriteOptions): { target: string; temporary: string; mode?: number } {
  const target = findTarget(file);
  const temporaryName = options.temporaryName ?? `${basename(target)}.${randomBytes(6).toString('hex')}.tmp`;
  const oldFile = fs.statSync(target, { throwIfNoEntry: false });
  return {
    target,
    temporary: join(dirname(target), temporaryName),
    mode: oldFile?.isFile() ? oldFile.mode & 0o777 : options.mode,
  };
}

/**
 * On Windows, renaming fails for a moment while a virus scanner or an indexer reads the file. So it is tried again
 * after these delays.
 */
const RENAME_DELAYS_MS = [20, 100, 400];

function isHeldFor(error: unknown): boolean {
  return hasCode(error, 'EPERM', 'EBUSY');
}

function retrySync(operation: () => void): void {
  for (const delay of RENAME_DELAYS_MS) {
    try {
      return operation();
    } catch (error) {
      if (!isHeldFor(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delay);
    }
  }
  operation();
}

async function retry(operation: () => Promise<void>): Promise<void> {
  for (const delay of RENAME_DELAYS_MS) {
    try {
      return await operation();
    } catch (error) {
      if (!isHeldFor(error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, delay));
    }
  }
  await operation();
}
