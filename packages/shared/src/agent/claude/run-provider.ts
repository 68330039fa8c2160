import { statSync } from 'node:fs';
import type { Options } from '@anthropic-ai/claude-agent-sdk';
import type { LoadedSkill, LoadedSource, McpServerConfig } from '@zorva-agent/core';
import { runGit } from '../../utils/index.ts';
import type { RuntimeHooks } from '../backend/types.ts';
import type { ClaudeRun, RuntimeAccess } from './claude-run.ts';

/** Everything with which a run starts, except functions. */
export interface RunSettings {
  access: RuntimeAccess;
  options: Options & { cwd: string };
  servers: Record<string, McpServerConfig>;
  /** The REST APIs, whose tools run in this process. */
  apis: LoadedSource[];
  skills: LoadedSkill[];
  hooks: RuntimeHooks;
}

/** Describes what a run was started with. */
interface Basis {
  settings: string;
  /** The changed files of the project's repository. Null if git could not list them in time. */
  changedFiles: string | null;
}

interface PreparedRun {
  run: ClaudeRun;
  basis: Basis;
}

/**
 * In a very large repository, git takes seconds to list the changed files. A message does not wait longer than this for
 * the list, because the runtime presents it to the model as possibly outdated anyway.
 */
const CHANGED_FILES_LIMIT_MS = 500;

/**
 * Provides a run for each message. Because a start takes more than a second, a run can be prepared while the user types
 * the message. It is replaced if it no longer fits when the message is sent.
 */
export class RunProvider {
  readonly #start: (settings: RunSettings) => Promise<ClaudeRun>;
  #prepared: Promise<PreparedRun> | undefined;

  constructor(start: (settings: RunSettings) => Promise<ClaudeRun>) {
    this.#start = start;
  }

  /** Starts a run for the next message, unless a fitting one is already prepared. */
  prepare(settings: Promise<RunSettings>): void {
    const basis = settings.then(describeBasis);
    const earlier = keepFitting(this.#prepared, basis);
    this.#prepared = earlier.then(
      async (fitting) => fitting ?? { basis: await basis, run: await this.#start(await settings) },
    );
    this.#prepared.catch(() => {}); // The next message fails for the same reason, and reports it.
  }

  async provide(settings: Promise<RunSettings>): Promise<{ run: ClaudeRun; isPrepared: boolean }> {
    const prepared = this.#prepared;
    this.#prepared = undefined;
    const fitting = prepared && (await keepFitting(prepared, settings.then(describeBasis)));
    return { run: fitting?.run ?? (await this.#start(await settings)), isPrepared: fitting !== undefined };
  }

  /** Ends the prepared run, because the message will not be sent soon. */
  endPrepared(): void {
    this.#prepared?.then(({ run }) => run.kill()).catch(() => {});
    this.#prepared = undefined;
  }
}

/** Returns the prepared run if it is based on the same settings and files. Otherwise ends it. */
async function keepFitting(
  prepared: Promise<PreparedRun> | undefined,
  basis: Promise<Basis>,
): Promise<PreparedRun | undefined> {
  const [earlier, current] = await Promise.allSettled([prepared, basis]);
  if (earlier.status === 'rejected' || !earlier.value) return undefined;
  const { run } = earlier.value;
  // A server that was unreachable at the start may have returned since then.
  const isUsable = run.isAlive && run.unreachableServers.length === 0;
  if (isUsable && current.status === 'fulfilled' && isSame(earlier.value.basis, current.value)) return earlier.value;
  run.kill();
  return undefined;
}

function isSame(earlier: Basis, current: Basis): boolean {
  const areListed = earlier.changedFiles !== null && current.changedFiles !== null;
  return earlier.settings === current.settings && (!areListed || earlier.changedFiles === current.changedFiles);
}

/**
 * Describes the settings, and what the runtime reads by itself when it starts: the date, the conversation and the state
 * of the project's repository.
 */
async function describeBasis(settings: RunSettings): Promise<Basis> {
  const { access, options } = settings;
  const env = { ...access.env, CLAUDE_AGENT_SDK_VERSION: undefined }; // The SDK sets it in this process at the first start.
  const conversation = options.resume ? statSync(options.resume, { throwIfNoEntry: false }) : undefined;
  const [head, changedFiles] = await Promise.all([
    runGit(options.cwd, ['rev-parse', 'HEAD', '--symbolic-full-name', 'HEAD']),
    runGit(options.cwd, ['--no-optional-locks', 'status', '--porcelain=v2', '--branch'], CHANGED_FILES_LIMIT_MS),
  ]);
  const state = [new Date().toDateString(), conversation?.mtimeMs, conversation?.size, head];
  return { settings: JSON.stringify([{ ...settings, access: { ...access, env } }, state]), changedFiles };
}
