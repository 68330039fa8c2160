import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { bundleForNode } from '../apps/desktop/scripts/bundle.mjs';
import { atEnd, temporaryFolder } from './endings.ts';
import type { Figure } from './figures.ts';

/** Compares the Claude agent with its bare runtime. Both use a model provider on this machine. */
export function measureTurns(): Promise<Figure[]> {
  return runInOwnHome('answer-messages');
}

/** Compares the Codex and Copilot agents with their bare runtimes. These also use a model provider on this machine. */
export function measureKeptRuntimes(): Promise<Figure[]> {
  return runInOwnHome('kept-runtimes');
}

async function runInOwnHome(name: string): Promise<Figure[]> {
  const script = `node_modules/.cache/scripts/${name}.mjs`;
  await bundleForNode(`bench/${name}.ts`, script);
  const home = temporaryFolder();
  const running = promisify(execFile)(process.execPath, [script], {
    env: { ...process.env, HOME: home, USERPROFILE: home },
  });
  atEnd(() => running.child.kill());
  const { stdout } = await running;
  return JSON.parse(stdout);
}
