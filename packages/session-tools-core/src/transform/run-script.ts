import { spawn, type ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { childEnvironment } from '@zorva-agent/shared/mcp';
import { createLogger, endProcessesWith, followLinks } from '@zorva-agent/shared/utils';
import { confinedNodeArguments } from './confined-node.ts';

const log = createLogger('session-tools');

export const TRANSFORM_DATA_TIMEOUT_MS = 30_000;
/** About this many characters of stdout are kept, and as many of stderr. */
const KEPT_CHARACTERS = 2000;
/** How long the output is still read after the script has ended. */
const LAST_OUTPUT_MS = 1000;

export interface Script {
  language: 'python3' | 'node' | 'bun';
  source: string;
  sessionId: string;
  sessionFolder: string;
  dataFolder: string;
  inputPaths: string[];
  outputPath: string;
}

export interface ScriptEnd {
  /** Null if the script was killed. */
  status: number | null;
  stdout: string;
  stderr: string;
}

interface Program {
  command: string;
  args: string[];
  env: Record<string, string>;
  input?: string;
}

/** Runs a script, and then ends all processes that it has started. Throws if the interpreter cannot be started. */
export async function runScript(script: Script, signal: AbortSignal): Promise<ScriptEnd> {
  const { language, source, sessionId } = script;
  signal.throwIfAborted();
  if (language === 'node') {
    const places = withoutLinks(script);
    const args = confinedNodeArguments(places.sessionFolder, places.outputPath);
    return runProgram({ command: process.execPath, args, env: {}, input: source }, places, signal);
  }
  // The script gets a folder of its own, because Python imports from the script's folder first. In the shared temporary
  // folder, anybody could put a "json.py" beside it.
  const folder = mkdtempSync(join(tmpdir(), 'zorva-transform-'));
  try {
    const file = join(folder, `zorva-transform-${sessionId}-${Date.now()}${language === 'python3' ? '.py' : '.js'}`);
    writeFileSync(file, source);
    const env = childEnvironment({ ZORVA_SCRIPT_ID: randomUUID() });
    return await runProgram({ command: language, args: [file], env }, script, signal);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch((error: unknown) => log.debug(`Left ${folder}:`, error));
  }
}

/**
 * Resolves all symbolic links in the paths, because a confined script cannot use a path with a link in it. Even the
 * session's own folder may be behind a link.
 */
function withoutLinks(script: Script): Script {
  const follow = (path: string) => followLinks(path) ?? path;
  return {
    ...script,
    sessionFolder: follow(script.sessionFolder),
    dataFolder: follow(script.dataFolder),
    inputPaths: script.inputPaths.map(follow),
    outputPath: follow(script.outputPath),
  };
}

function runProgram({ command, args, env, input }: Program, script: Script, signal: AbortSignal): Promise<ScriptEnd> {
  const child = spawn(command, [...args, ...script.inputPaths, script.outputPath], {
    cwd: script.dataFolder,
    env,
    // Starts a separate process group, so that all its processes can be ended together.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  child.stdin.on('error', () => {}).end(input); // The program may end without reading its input.
  const [stdout, stderr] = [keepBeginning(child.stdout), keepBeginning(child.stderr)];

  let whyKilled: string | undefined;
  const kill = (why: string) => {
    whyKilled ??= why;
    child.kill('SIGKILL');
  };
  const stop = () => kill('Script was stopped');
  const timeOut = () => kill(`Script timed out after ${TRANSFORM_DATA_TIMEOUT_MS / 1000}s and was killed`);
  const timer = setTimeout(timeOut, TRANSFORM_DATA_TIMEOUT_MS);
  signal.addEventListener('abort', stop);

  return new Promise<ScriptEnd>((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', () => {
      endGroup(child);
      if (env.ZORVA_SCRIPT_ID) endProcessesWith(`ZORVA_SCRIPT_ID=${env.ZORVA_SCRIPT_ID}`);
      // A process that has left the group and changed its environment can still be running. It would keep the streams
      // open, so they are closed after a short time.
      setTimeout(() => child.stdio.forEach((stream) => stream?.destroy()), LAST_OUTPUT_MS).unref();
    });
    child.once('close', (status) => resolve({ status, stdout: stdout(), stderr: whyKilled ?? stderr() }));
  }).finally(() => {
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
  });
}

function keepBeginning(stream: Readable): () => string {
  let text = '';
  stream.setEncoding('utf8').on('data', (more: string) => {
    if (text.length < KEPT_CHARACTERS) text += more;
  });
  return () => text;
}

function endGroup({ pid }: ChildProcess): void {
  try {
    if (pid) process.kill(-pid, 'SIGKILL');
  } catch {
    // Expected if no process is left in the group.
  }
}
