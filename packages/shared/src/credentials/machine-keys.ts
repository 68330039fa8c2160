import { execFile } from 'node:child_process';
import { createHash, pbkdf2 } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { homedir, hostname, userInfo } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { hasCode } from '@zorva-agent/core/utils';
import { createLogger } from '../utils/index.ts';

const log = createLogger('credentials');

// The key of the credential file is not stored. It is derived from the identity of this machine and account, so that a
// copy of the file cannot be opened elsewhere.

// Never change these values, because existing files could then no longer be opened.
const LABEL = 'tolvan-rudozivori/credentials';
const LEGACY_LABEL = 'zorva-agent/credentials';

const PBKDF2_ITERATIONS = 100_000;
const KEY_SIZE = 32;

const runProgram = promisify(execFile);
const derive = promisify(pbkdf2);

export interface Passwords {
  current: Buffer;
  /** Passwords that an existing file may have been sealed with. */
  older: Buffer[];
  /**
   * True if the machine's identifier could not be read this time. A file that these passwords do not open may then
   * still belong to this machine.
   */
  isStandIn: boolean;
}

/**
 * An empty `machineId` means that the machine has no identifier, and null that the identifier could not be read. In
 * both cases, the login name and the home folder are used instead.
 */
export function passwordsOf(machineId: string | null): Passwords {
  const login = loginName();
  const fallback = digest(login + homedir() + LABEL);
  const legacy = digest(hostname() + login + homedir() + LEGACY_LABEL);
  if (!machineId) return { current: fallback, older: [legacy], isStandIn: machineId === null };
  const account = process.getuid?.() ?? login;
  return { current: digest(`${machineId}/${account}${LABEL}`), older: [fallback, legacy], isStandIn: false };
}

export function deriveKey(password: Buffer, salt: Buffer): Promise<Buffer> {
  return derive(password, salt, PBKDF2_ITERATIONS, KEY_SIZE, 'sha256');
}

/**
 * Returns the operating system's identifier of this machine. Returns an empty string if the machine has none, and null
 * if it cannot be read now.
 */
export async function getStableMachineId(): Promise<string | null> {
  try {
    return (await lookUpMachineId()) ?? null;
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return '';
    log.debug('The machine has no readable identifier:', error);
    return null;
  }
}

async function lookUpMachineId(): Promise<string | undefined> {
  if (process.platform === 'darwin') {
    const device = await readOutput('/usr/sbin/ioreg', '-rd1', '-c', 'IOPlatformExpertDevice');
    return /"IOPlatformUUID" = "([^"]+)"/.exec(device)?.[1];
  }
  if (process.platform === 'win32') {
    const reg = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
    const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
    return /REG_SZ\s+(\S+)/.exec(await readOutput(reg, 'query', key, '/v', 'MachineGuid', '/reg:64'))?.[1];
  }
  // Searches for a valid identifier, because the file contains other text until the system's first start is complete.
  return /^[0-9a-f]{32}$/m.exec(await readFile('/etc/machine-id', 'utf8'))?.[0];
}

async function readOutput(program: string, ...args: string[]): Promise<string> {
  return (await runProgram(program, args, { timeout: 5000, windowsHide: true })).stdout;
}

function loginName(): string {
  try {
    return userInfo().username;
  } catch {
    return ''; // An account in a container may have no name.
  }
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}
