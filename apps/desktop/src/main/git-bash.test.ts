import { homedir } from 'node:os';
import { join } from 'node:path';
import { ensureUsableConfig, getGitBashPath, setGitBashPath } from '@zorva-agent/shared/config';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { expect, test, vi } from 'vitest';
import { checkGitBash } from './git-bash.ts';

test.skipIf(process.platform === 'win32')('a missing Git Bash is forgotten, and searched for again', async () => {
  ensureUsableConfig();
  vi.stubEnv('LOCALAPPDATA', homedir()).stubEnv('CLAUDE_CODE_GIT_BASH_PATH', 'old');
  const inUse = () => [getGitBashPath(), process.env.CLAUDE_CODE_GIT_BASH_PATH];
  setGitBashPath(join(homedir(), 'gone/bash.exe'));
  expect(await checkGitBash('win32')).toEqual({ found: false, path: null, platform: 'win32' });
  expect(inUse()).toEqual([undefined, undefined]);

  const path = writeFile(join(homedir(), 'Programs/Git/bin/bash.exe'));
  expect(await checkGitBash('win32')).toMatchObject({ found: true, path });
  expect(inUse()).toEqual([path, path]);
});
