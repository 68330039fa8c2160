import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeTestFolder } from './test-folders.ts';

test.skipIf(process.platform === 'win32')(
  'a home folder is removed even if a program keeps writing to it',
  async () => {
    const HOME = mkdtempSync(join(homedir(), 'home-'));
    const script = 'echo; while :; do mkdir -p "$HOME/logs/$((n += 1))"; done';
    const writer = spawn('sh', ['-c', script], { env: { ...process.env, HOME } });
    onTestFinished(() => void writer.kill());
    const closed = once(writer, 'close');
    await once(writer.stdout, 'data');

    await removeTestFolder(HOME);
    await closed;
    expect(existsSync(HOME)).toBe(false);
  },
);
