/*
 * Runs a throwaway `dbus-daemon` with its socket and configuration in one temporary folder, which
 * `stop` deletes after it signals the daemon. `connectToBus` takes no address, so the process must
 * already have the daemon's address as its session bus before that call.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { connectSessionBus, type SessionBus } from './session-bus.ts';

// A separate D-Bus session bus for tests, so that no service of the real desktop answers.

export function hasBusDaemon(): boolean {
  return process.platform === 'linux' && spawnSync('dbus-daemon', ['--version']).status === 0;
}

export interface PrivateBus {
  address: string;
  stop(): void;
}

export async function startPrivateBus(): Promise<PrivateBus> {
  const dir = mkdtempSync(join(tmpdir(), 'bus-'));
  const config = join(dir, 'bus.conf');
  const policy = '<allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/>';
  writeFileSync(
    config,
    `<busconfig><listen>unix:dir=${dir}</listen><policy context="default">${policy}</policy></busconfig>`,
  );
  // `--nofork` keeps the daemon as this child process, so that `kill` in `stop` reaches it.
  const daemon = spawn('dbus-daemon', ['--nofork', '--print-address', `--config-file=${config}`], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The first output line is the address, which exists only once the daemon has opened its socket.
  const [address] = await once(createInterface(daemon.stdout), 'line');
  return {
    address,
    stop() {
      daemon.kill();
      rmSync(dir, { recursive: true });
    },
  };
}

export async function connectToBus(): Promise<SessionBus> {
  const bus = await connectSessionBus();
  if (!bus) throw new Error('The private bus does not answer');
  return bus;
}
