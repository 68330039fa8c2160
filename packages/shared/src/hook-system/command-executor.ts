import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PermissionMode } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { formatBashRejectionMessage, getBashRejectionReason } from '../agent/commands/index.ts';
import { commandEnvironment } from '../agent/core/command-environment.ts';
import { permissionsConfigCache } from '../permissions/index.ts';
import { waitInSteps } from '../scheduler/index.ts';
import { createLogger, endProcessesWith } from '../utils/index.ts';
import type { Variables } from './environment.ts';

export interface ExecuteCommandOptions {
  /** Variables that the command gets in addition to the environment of this process. */
  variables?: Variables;
  timeout?: number;
  permissionMode?: PermissionMode;
}

export interface CommandResult {
  success: boolean;
  stdout: string;
  stderr: string;
  /** True if the permission rules refused the command, so that it was not started. */
  blocked?: boolean;
}

const DEFAULT_TIMEOUT_MS = 60_000;
const SIGKILL_GRACE_MS = 5000;
/** The grace period when the application quits. Short, so that the user does not wait long. */
const QUIT_GRACE_MS = 500;
const MAX_OUTPUT_LENGTH = 64_000;

const QUITTING = 'The application is quitting';

const HAS_GROUPS = process.platform !== 'win32';

const log = createLogger('command-executor');

/**
 * Runs the commands of a workspace's hooks, each in its own process group. `dispose` ends all running commands and the
 * processes that they started.
 */
export class CommandExecutor {
  readonly #workspaceRootPath: string;
  /** Functions that end a running process group. Each waits for at most `graceMs` before it kills the group. */
  readonly #endings = new Set<(graceMs: number) => Promise<void>>();
  /** A unique id in the environment of every command. Processes that leave their group can be found by it. */
  #mark?: string;
  #isDisposed = false;

  constructor(workspaceRootPath: string) {
    this.#workspaceRootPath = workspaceRootPath;
  }

  /**
   * Runs the command. Explore mode's rules apply to it in every mode except "allow-all". Never rejects: the result
   * contains the error.
   */
  async executeCommand(command: string, options: ExecuteCommandOptions = {}): Promise<CommandResult> {
    const { variables, timeout = DEFAULT_TIMEOUT_MS, permissionMode } = options;
    if (this.#isDisposed) return { success: false, stdout: '', stderr: QUITTING };
    const env = { ...process.env, ...variables, ZORVA_HOOKS_ID: (this.#mark ??= randomUUID()) };
    if (permissionMode === 'allow-all') {
      log.warn(`WARNING: Executing command in allow-all mode (bypasses security checks): ${command}`);
      return this.#run(command, env, timeout);
    }
    const rules = permissionsConfigCache.getMergedConfig({ workspaceRootPath: this.#workspaceRootPath });
    const rejection = getBashRejectionReason(command, rules, { cwd: process.cwd() });
    if (!rejection) return this.#run(command, { ...env, ...commandEnvironment() }, timeout);
    return { success: false, stdout: '', stderr: formatBashRejectionMessage(rejection, rules), blocked: true };
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await Promise.all([...this.#endings].map((end) => end(QUIT_GRACE_MS)));
    // Ends the processes that have left their group. They still have the id in their environment.
    if (this.#mark) endProcessesWith(`ZORVA_HOOKS_ID=${this.#mark}`);
  }

  async #run(command: string, env: NodeJS.ProcessEnv, timeout: number): Promise<CommandResult> {
    try {
      const child = spawn(findShell(), ['-c', command], {
        env,
        stdio: ['ignore', 'pipe', 'pipe'],
        detached: HAS_GROUPS,
        windowsHide: true,
      });
      const [stdout, stderr] = [collect(child.stdout), collect(child.stderr)];
      let whyEnded: string | undefined;
      const end = async (graceMs: number) => {
        whyEnded ??= this.#isDisposed ? QUITTING : 'It ran out of time';
        await endGroup(child.pid, graceMs);
        // Closes the streams, because a process that has left the group may keep them open forever.
        child.stdout.destroy();
        child.stderr.destroy();
      };
      this.#endings.add(end);
      const cancelTimeout = waitInSteps(timeout, () => void end(SIGKILL_GRACE_MS));
      const [code, signal] = await once(child, 'close').finally(() => {
        cancelTimeout();
        void whenGone(child.pid).then(() => this.#endings.delete(end));
      });
      const failure = whyEnded ?? (code === 0 ? '' : `It ended with ${signal ?? `status ${code}`}`);
      return { success: !failure, stdout: stdout(), stderr: stderr() || failure };
    } catch (error) {
      return { success: false, stdout: '', stderr: reasonOf(error) };
    }
  }
}

function findShell(): string {
  return existsSync('/bin/bash') ? '/bin/bash' : (process.env.CLAUDE_CODE_GIT_BASH_PATH ?? 'bash');
}

/**
 * Collects the beginning of the output. Reads and drops the rest, because a command waits if nobody reads its output.
 */
function collect(stream: Readable): () => string {
  let text = '';
  stream.setEncoding('utf8').on('data', (more: string) => (text += more.slice(0, MAX_OUTPUT_LENGTH - text.length)));
  return () => text.trim();
}

async function endGroup(pid: number | undefined, graceMs: number): Promise<void> {
  signalGroup(pid, 'SIGTERM');
  const limit = performance.now() + graceMs;
  while (signalGroup(pid, 0) && performance.now() < limit) await sleep(20);
  if (signalGroup(pid, 'SIGKILL')) log.warn('Process did not exit after SIGTERM, sending SIGKILL');
}

/**
 * Resolves when the group has ended, including processes that the command left in the background. Do not send signals
 * to the group after that, because another group may have got the same id.
 */
async function whenGone(pid: number | undefined): Promise<void> {
  while (signalGroup(pid, 0)) await sleep(1000, undefined, { ref: false });
}

/** Returns whether the group exists. A command that could not start has none. */
function signalGroup(pid: number | undefined, signal: NodeJS.Signals | 0): boolean {
  try {
    return pid !== undefined && process.kill(HAS_GROUPS ? -pid : pid, signal);
  } catch {
    return false;
  }
}
