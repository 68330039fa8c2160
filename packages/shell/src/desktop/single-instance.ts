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
  /**
   * Call this when the application begins to end. The instance then accepts no command lines, and later starts wait for
   * `release`.
   */
  retire(): void;
  /** Call this when the application has ended. A later start can then become the running instance. */
  release(): void;
}

/** The address where the running instance listens. */
interface Place {
  address: string;
  /** Makes `server` listen in place of an instance that has ended. Returns false if another start did this first. */
  take(server: Server): Promise<boolean>;
}

/** In milliseconds. If the running instance does not answer within this time, the start fails. */
const answerLimit = 30_000;

/**
 * Makes this process the only instance of the application that uses `dir`. `onOther` then receives the command line of
 * every later start. If another instance runs already, sends it this command line and returns null.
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
    // Tries again if the other instance ends during the call, or if another start becomes the running instance first.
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
  throw noAnswer();
}

/**
 * The running instance listens on a socket file whose name is a number, such as `3`. If nobody answers there, the
 * instance was killed, and a new start creates the file `4`. Only one start can create that file, so two starts at the
 * same time cannot both become the running instance. Files with lower numbers are deleted only after that.
 */
async function socketPlace(folder: string, shortFolder: string): Promise<Place> {
  const last = await lastNumber(folder);
  const next = String(last + 1);
  return {
    address: join(shortFolder, String(last)),
    async take(server) {
      // The file gets its number only when the server listens. Before that, another start would get no answer from it
      // and replace it.
      const unnumbered = `new-${randomBytes(6).toString('hex')}`;
      await listen(server, join(shortFolder, unnumbered));
      if (!(await succeeds(link(join(folder, unnumbered), join(folder, next)), 'EEXIST', 'ENOENT'))) return false;
      // While this start was slow, other starts may have created and deleted the file `next`. A file with a higher
      // number then exists, and another process is the running instance.
      if ((await lastNumber(folder)) !== last + 1) return false;
      // The other files belong to processes that have ended, or to starts that were too late.
      const others = (await readdir(folder)).filter((name) => name !== next);
      for (const name of others) await rm(join(folder, name), { force: true });
      return true;
    },
  };
}

/** The user sees this text, because the start has failed. */
function noAnswer(): Error {
  return new Error('起動中のアプリが応答しません。そのアプリを終了してから、もう一度お試しください。');
}

async function lastNumber(folder: string): Promise<number> {
  return Math.max(0, ...(await readdir(folder)).filter((name) => /^\d+$/.test(name)).map(Number));
}

/**
 * On Windows, the running instance listens on a named pipe. Windows removes the pipe when the process ends, so no
 * numbers are needed. Not tested on Windows.
 */
function pipePlace(folder: string): Place {
  const address = `\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`;
  return { address, take: (server) => succeeds(listen(server, address), 'EADDRINUSE') };
}

/**
 * The path of a socket may have only about 100 bytes. For a longer folder, creates a symbolic link with a short path
 * and returns that path.
 */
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
      reject(noAnswer());
      socket.destroy();
    });
  });
}

/** Receives the command lines of later starts. */
class Reception implements Instance {
  readonly server = createServer({ allowHalfOpen: true }, (socket) => this.#receive(socket));
  readonly #onOther: (other: CommandLine) => void;
  /**
   * The connections of later starts that wait until this instance has ended. Closing a connection makes its start try
   * again.
   */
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
    // The other start has ended before it sent its whole command line, so there is nothing to do.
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

/** Returns false if the operation fails with one of the expected error codes. Throws other errors. */
async function succeeds(operation: Promise<void>, ...expected: string[]): Promise<boolean> {
  try {
    await operation;
    return true;
  } catch (error) {
    if (hasCode(error, ...expected)) return false;
    throw error;
  }
}
