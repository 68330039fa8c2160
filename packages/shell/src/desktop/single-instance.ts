import { createHash, randomBytes } from 'node:crypto';
import { link, mkdir, mkdtemp, readdir, rm, symlink } from 'node:fs/promises';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { hasCode } from '@zorva-agent/core/utils';

export interface CommandLine {
  argv: string[];
  cwd: string;
}

export interface Instance {
  /** The application is ending. It accepts no more command lines, and later starts wait for `release`. */
  retire(): void;
  /** Lets a later start become the running instance. */
  release(): void;
}

/** Where the running instance listens, and how to replace it if it does not answer. */
interface Place {
  address: string;
  /** Returns false if another start was faster. */
  take(server: Server): Promise<boolean>;
}

/** In milliseconds. An instance that does not answer within this time counts as hanging. */
const answerLimit = 30_000;

/**
 * Makes this process the only instance that uses `dir`. `onOther` then receives the command line of every later start.
 * Returns null if another instance runs. That instance has then received this command line.
 */
export async function claimInstance(
  dir: string,
  commandLine: CommandLine,
  onOther: (other: CommandLine) => void,
): Promise<Instance | null> {
  const folder = resolve(dir, 'instance');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const shortFolder = await shortenPath(folder);
  try {
    // It tries again if the other instance ends during the call, or if another start takes the place first.
    for (let round = 0; round < 100; round++) {
      const place = process.platform === 'win32' ? pipePlace(folder) : await socketPlace(folder, shortFolder);
      const answer = await handOver(place.address, commandLine);
      if (answer === 'received') return null;
      if (answer === 'nobody') {
        const reception = new Reception(onOther);
        if (await place.take(reception.server)) return reception;
        reception.release();
      }
      await sleep(10);
    }
  } finally {
    if (shortFolder !== folder) await rm(dirname(shortFolder), { recursive: true });
  }
  throw new Error(`Another instance uses ${dir} but takes no command line`);
}

/**
 * A killed process leaves its socket file behind. If two starts replaced that file, both would run. So the files have
 * numbers, and the highest one counts. A start that finds it dead adds the next number, which only one start can do. A
 * number is deleted only when there is a higher one.
 */
async function socketPlace(folder: string, shortFolder: string): Promise<Place> {
  const last = await lastNumber(folder);
  const next = String(last + 1);
  return {
    address: join(shortFolder, String(last)),
    async take(server) {
      // The file gets its number only after the server listens, because other starts would take it for dead before.
      const unnumbered = `new-${randomBytes(6).toString('hex')}`;
      await listen(server, join(shortFolder, unnumbered));
      if (!(await succeeds(link(join(folder, unnumbered), join(folder, next)), 'EEXIST', 'ENOENT'))) return false;
      // A slow start may have added a number that was used and deleted long ago.
      if ((await lastNumber(folder)) !== last + 1) return false;
      // All other files are dead, or belong to a start that was too late.
      const others = (await readdir(folder)).filter((name) => name !== next);
      for (const name of others) await rm(join(folder, name), { force: true });
      return true;
    },
  };
}

async function lastNumber(folder: string): Promise<number> {
  return Math.max(0, ...(await readdir(folder)).filter((name) => /^\d+$/.test(name)).map(Number));
}

/** Windows removes a named pipe when its owner ends. Not tested on Windows. */
function pipePlace(folder: string): Place {
  const address = `\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`;
  return { address, take: (server) => succeeds(listen(server, address), 'EADDRINUSE') };
}

/** A socket's address can have only some 100 bytes, so a longer folder is reached through a symbolic link. */
async function shortenPath(folder: string): Promise<string> {
  if (process.platform === 'win32' || Buffer.byteLength(folder) < 85) return folder;
  const short = join(await mkdtemp(join(tmpdir(), 'instance-')), 'd');
  await symlink(folder, short);
  return short;
}

function handOver(address: string, commandLine: CommandLine): Promise<'received' | 'nobody' | 'lost'> {
  return new Promise((settle, reject) => {
    const socket = connect(address, () => socket.end(JSON.stringify(commandLine)));
    let answer = '';
    socket.setEncoding('utf8').on('data', (text) => (answer += text));
    socket.on('close', () => settle(answer === 'received' ? 'received' : 'lost'));
    socket.on('error', (error) => settle(hasCode(error, 'ECONNREFUSED', 'ENOENT') ? 'nobody' : 'lost'));
    socket.setTimeout(answerLimit, () => {
      reject(new Error('Another instance runs but does not answer'));
      socket.destroy();
    });
  });
}

/** Receives the command lines of later starts. */
class Reception implements Instance {
  readonly server = createServer({ allowHalfOpen: true }, (socket) => this.#receive(socket));
  readonly #onOther: (other: CommandLine) => void;
  /** The later starts that wait for the end. Each tries again when its connection closes. */
  readonly #waiting = new Set<Socket>();
  #isRetired = false;

  constructor(onOther: (other: CommandLine) => void) {
    this.#onOther = onOther;
  }

  retire(): void {
    this.#isRetired = true;
  }

  release(): void {
    this.retire();
    this.server.close();
    for (const socket of this.#waiting) socket.destroy();
  }

  #receive(socket: Socket): void {
    let text = '';
    socket.setEncoding('utf8').on('data', (chunk) => (text += chunk));
    // The other start has ended early. Its command line is incomplete, and it waits for no answer.
    socket.on('error', () => undefined);
    socket.on('end', () => {
      if (!this.server.listening) return void socket.destroy();
      if (this.#isRetired) return void this.#waiting.add(socket);
      const other = parseCommandLine(text);
      socket.end(other ? 'received' : '');
      if (other) this.#onOther(other);
    });
  }
}

function parseCommandLine(text: string): CommandLine | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (typeof value !== 'object' || value === null || !('argv' in value) || !('cwd' in value)) return null;
  const { argv, cwd } = value;
  const isValid = Array.isArray(argv) && argv.every((item) => typeof item === 'string') && typeof cwd === 'string';
  return isValid ? { argv, cwd } : null;
}

function listen(server: Server, address: string): Promise<void> {
  return new Promise((settle, reject) => {
    server.once('error', reject);
    server.listen(address, settle).unref();
  });
}

/** Returns false if the operation fails with one of the expected codes. */
async function succeeds(operation: Promise<void>, ...expected: string[]): Promise<boolean> {
  try {
    await operation;
    return true;
  } catch (error) {
    if (hasCode(error, ...expected)) return false;
    throw error;
  }
}
