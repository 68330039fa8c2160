import { chmodSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { runGit } from './git.ts';
import { writeFile } from './test-folders.ts';

test.skipIf(process.platform === 'win32')(
  'git that runs out of time counts as failed, even if it ends well',
  async () => {
    const git = writeFile(join(homedir(), 'bin', 'git'), '#!/bin/sh\necho done\ntrap "exit 0" TERM\nsleep 60 &\nwait');
    chmodSync(git, 0o755);
    vi.stubEnv('PATH', [join(homedir(), 'bin'), process.env.PATH].join(delimiter));
    expect(await runGit(homedir(), ['status'], 300)).toBeNull();
  },
);
