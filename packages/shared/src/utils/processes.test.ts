import { spawn } from 'node:child_process';
import { expect, onTestFinished, test } from 'vitest';
import { findProcessesWith, isProcessRunning } from './processes.ts';

test.skipIf(process.platform === 'win32')('a process that keeps replacing its program is found by every search', () => {
  const script = 'exec sh -c "$0" "$0"';
  const mark = `ZORVA_TEST_ID=${process.pid}`;
  const env = { ...process.env, ZORVA_TEST_ID: String(process.pid) };
  const { pid = NaN } = spawn('sh', ['-c', script, script], { env });
  onTestFinished(() => void process.kill(pid, 'SIGKILL'));
  const looks = Array.from({ length: 3000 }, () => isProcessRunning(pid));
  expect(looks).not.toContain(false);
  for (let look = 0; look < 50; look++) {
    expect(findProcessesWith(mark)).toEqual([{ pid, parent: process.pid, commandLine: `sh -c ${script} ${script}` }]);
  }
});
