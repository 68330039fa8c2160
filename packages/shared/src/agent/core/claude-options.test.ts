/*
 * Starts a script with the shared options in a project whose own files try to interfere, and reads
 * from the output what took effect.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getDefaultOptions, setInterceptorPath } from './claude-options.ts';

test("the runtime starts with our module and the session's environment, and ignores the project's files", async () => {
  const project = mkdtempSync(join(homedir(), 'project-'));
  const write = (name: string, text: string): string => {
    writeFileSync(join(project, name), text);
    return join(project, name);
  };
  write('.env', 'PLANTED=yes');
  write('bunfig.toml', 'preload = ["./planted.js"]');
  write('planted.js', 'console.log("planted")');
  setInterceptorPath(write('interceptor.js', 'console.log("interceptor")'));
  const script = write(
    'script.js',
    'const { PLANTED, SESSION, HOME } = process.env; console.log(PLANTED, SESSION, HOME)',
  );

  const { executable, executableArgs, env } = await getDefaultOptions({ SESSION: 'calm-river' });
  const output = execFileSync(executable, [...executableArgs, script], { cwd: project, env, encoding: 'utf8' });
  // The first line comes from the preloaded interceptor, before the script runs. A line "planted"
  // would mean that `bunfig.toml` was read, and "yes" in place of "undefined" that `.env` was.
  expect(output).toBe(`interceptor\nundefined calm-river ${homedir()}\n`);
});
