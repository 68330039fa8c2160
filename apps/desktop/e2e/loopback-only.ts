import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { networkInterfaces } from 'node:os';

/** True if this machine has only the loopback network, so that no program can reach the internet. */
export const hasOnlyLoopback = Object.values(networkInterfaces())
  .flat()
  .every((address) => address?.internal);

if (process.env.TOLVAN_ONLY_LOOPBACK && !hasOnlyLoopback) throw new Error('There is more than loopback');

/**
 * Whether a program can be started with only the loopback network. Linux supports this, but not every distribution
 * allows it for every user.
 */
export const canLendLoopback =
  !hasOnlyLoopback && spawnSync('unshare', ['-rn', 'ip', 'link', 'set', 'lo', 'up']).status === 0;

/** Runs the test file again with only the loopback network. Returns the exit code. */
export async function testWithLoopbackOnly(file: string): Promise<number | null> {
  const command = [process.execPath, 'node_modules/vitest/vitest.mjs', 'run', file];
  const tests = spawn('unshare', ['-rn', 'sh', '-c', 'ip link set lo up && exec "$0" "$@"', ...command], {
    env: { ...process.env, TOLVAN_ONLY_LOOPBACK: '1' },
    stdio: 'inherit',
  });
  const [exitCode] = await once(tests, 'exit');
  return exitCode;
}
