/*
 * Runs `loadShellEnv` against a real bash, giving each case a new home folder with its own
 * start-up file, and checks the environment object it changes.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { loadShellEnv } from './shell-env.ts';

function userWith(profile: string): NodeJS.ProcessEnv {
  const HOME = mkdtempSync(join(homedir(), 'user-'));
  writeFileSync(join(HOME, '.bash_profile'), profile);
  return { HOME, SHELL: '/bin/bash', PATH: '/usr/local/bin:/bin' };
}

test("the login shell's variables are taken over, and its other output is ignored", () => {
  // Bash turns `\n` inside `$'…'` into a line break, so `TWO=2` is the second line of NOTE's
  // value, not a variable.
  const env = userWith(`echo CHATTER=1; export PATH=/own:/bin VITE_X=1 NOTE=$'one=1\\nTWO=2'`);
  loadShellEnv(env, 'linux');
  expect(env.NOTE).toBeUndefined();
  loadShellEnv(env, 'darwin');
  expect(env).toMatchObject({ PATH: '/own:/bin', NOTE: 'one=1\nTWO=2' });
  expect([env.CHATTER, env.TWO, env.VITE_X]).toEqual([undefined, undefined, undefined]);
});

test.each(['exit 1', 'while :; do :; done'])('with "%s" in a start-up file, common folders are used', (profile) => {
  const env = userWith(profile);
  expect(loadShellEnv(env, 'darwin', 500).at(-1)?.level).toBe('warn');
  // `/usr/local/bin` is already among the common folders, so of the old PATH only `/bin` is left
  // for the end.
  expect(env.PATH).toMatch(/^\/opt\/homebrew\/bin:[^:]+:\/usr\/local\/bin:.*\.cargo\/bin:\/bin$/);
});
