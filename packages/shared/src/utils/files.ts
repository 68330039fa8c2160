import { randomBytes } from 'node:crypto';
import * as fs from 'node:fs';
import * as fsAsync from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { hasCode } from '@zorva-agent/core/utils';
import { createLogger } from './debug.ts';
import { ensureFolder } from './folders.ts';
import { followLinks } from './links.ts';

const log = createLogger('utils');

// All our files are written here, so that a reader finds either the old content or the new one, never a part.

export interface WriteOptions {
  /** The mode of a new file. An existing file keeps its own. */
  mode?: number;
  /** Waits until the disk has the new content before it replaces the old file. For keys and settings. */
  flush?: boolean;
  /** The temporary file's name, where others know it. By default each write has its own. */
  temporaryName?: string;
  /** Reads the old file. When this fails, the new content would lose something, and the old file is kept beside it. */
  readOld?: (file: string) => unknown;
  /** Gets the finished temporary file right before it replaces the old one. When this fails, the old file stays. */
  beforeReplacing?: (temporary: string) => void;
}

/**
 * Replaces the file through a temporary one beside it. The folder must exist. Returns where the old file is kept, when
 * `readOld` has failed for it.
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
    // The process's umask has narrowed the mode of the new file.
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

/** The same without holding up the event loop. */
export async function atomicWriteFile(
  file: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const { target, temporary, mode } = planWrite(file, options);
  try {
    await fsAsync.rm(temporary, { force: true });
    await fsAsync.writeFile(temporary, content, { flag: 'wx', mode, flush: options.flush });
    if (mode !== undefined) await fsAsync.chmod(temporary, mode);
    if (options.readOld) keepDamagedFile(target, options.readOld, linkOrMove);
    options.beforeReplacing?.(temporary);
    await retry(() => fsAsync.rename(temporary, target));
  } catch (error) {
    await fsAsync.rm(temporary, { force: true });
    throw error;
  }
}

/** Writes a configuration file, in a folder that is made when only it is missing. A damaged file in its place is kept beside it. */
export function writeJsonFileSync(file: string, value: unknown, options: WriteOptions = {}): string | null {
  ensureFolder(dirname(file));
  removeLeftovers(findTarget(file));
  return atomicWriteFileSync(file, JSON.stringify(value, null, 2), {
    flush: true,
    readOld: readJsonFileSync,
    ...options,
  });
}

/** Fails when the file is missing, unreadable or malformed. */
export function readJsonFileSync(file: string): unknown {
  return safeJsonParse(fs.readFileSync(file, 'utf8'));
}

/** Parses JSON that an editor may have begun with a byte-order mark. */
export function safeJsonParse(text: string): unknown {
  return JSON.parse(stripBom(text));
}

export function stripBom(text: string): string {
  return text.startsWith('\uFEFF') ? text.slice(1) : text;
}

/**
 * Before something replaces a file that cannot be read, moves it to `<name>.broken-<time>`: it may hold work that a
 * person can save. Returns where it is now, or null when the file is missing or in order.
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

/** Younger ones may be another process's, which is writing at this moment. */
const LEFTOVER_AGE_MS = 60_000;
const clearedFiles = new Set<string>();

/** Removes the temporary files of writes that were killed half-way, at the first write of this process. */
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
    // They only take room, and the next start tries again.
  }
}

/** Leaves the file in its place too, until the new one takes it. Not every disk can do that. */
function linkOrMove(from: string, to: string): void {
  try {
    fs.linkSync(from, to);
  } catch {
    fs.renameSync(from, to);
  }
}

/** Writing must not replace a link itself. */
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

/** On Windows, a virus scanner or an indexer that looks at the file makes a rename fail for a moment. */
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
