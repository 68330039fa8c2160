import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams, type SpawnOptions } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { closeSync, ftruncateSync, openSync, unlinkSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import type { Options, Query, SDKUserMessage, SpawnedProcess } from '@anthropic-ai/claude-agent-sdk';
import { SERVER_START_LIMIT_MS } from '../../source-servers/index.ts';
import { createLogger, endProcessesWith, withoutSecrets } from '../../utils/index.ts';
import { getDefaultOptions } from '../core/claude-options.ts';
import { findConnectionAccess, type ConnectionAccess, type Secret } from '../core/connection-access.ts';
import { interceptorEnv } from '../interceptor/index.ts';

const log = createLogger('claude');

/** The program of the runtime with its environment, and the access to the model. */
export interface RuntimeAccess extends ConnectionAccess, Omit<Awaited<ReturnType<typeof getDefaultOptions>>, 'env'> {}

interface RunRequest {
  access: RuntimeAccess;
  options: Options;
  /** The folder in which the display names of tool calls are stored. */
  sessionDir?: string;
  /** Called when a server has started but did not respond in time. */
  onSilentServer?: (name: string) => void;
}

export interface RuntimeConnection {
  /** Absent means the default connection. */
  connectionSlug?: string;
  envOverrides?: Record<string, string>;
}

/** The time limit of an interrupt, which usually takes a tenth of a second. */
const INTERRUPT_LIMIT_MS = 3000;

export async function findRuntimeAccess({ connectionSlug, envOverrides }: RuntimeConnection): Promise<RuntimeAccess> {
  const { env, secret } = await findConnectionAccess(connectionSlug);
  const defaults = await getDefaultOptions();
  return { ...defaults, env: { ...defaults.env, ...env, ...envOverrides }, secret };
}

/** Starts the runtime. It answers the message that is passed to `send`, at once or later. */
export async function startClaudeRun(request: RunRequest): Promise<ClaudeRun> {
  // Loaded here and not at the start of the application, because loading it takes a while.
  const { query } = await import('@anthropic-ai/claude-agent-sdk');
  return new ClaudeRun(query, request);
}

/** One start of the Claude runtime. It answers one message. Later messages only continue that answer. */
export class ClaudeRun {
  readonly id = randomUUID();
  readonly messages: Query;
  /** The latest output on the runtime's error stream. */
  stderr = '';
  /** The names of the servers that the runtime could not reach. */
  readonly unreachableServers: string[] = [];
  /** Resolves when the runtime has ended and all its output has arrived. */
  ended = Promise.resolve();
  #process: ChildProcess | undefined;
  #isInterrupted = false;
  /** The descriptor of the open file with the secret, until the runtime has read it. */
  #secretFile: number | undefined;
  readonly #messages = new PassThrough({ objectMode: true });

  constructor(
    query: typeof import('@anthropic-ai/claude-agent-sdk').query,
    { access, options, sessionDir, onSilentServer }: RunRequest,
  ) {
    const { executable, env: commonEnv, secret, ...commonOptions } = access;
    const { mcpServers = {} } = options;
    this.messages = query({
      prompt: this.#afterServers(mcpServers, onSilentServer),
      options: {
        ...commonOptions,
        ...options,
        mcpServers: Object.fromEntries(Object.entries(mcpServers).filter(([, { type }]) => type === 'sdk')),
        env: {
          ...commonEnv,
          ...interceptorEnv({ runId: this.id, sessionDir }),
          // Makes the runtime store the conversation before it reports the end of its answer, because the process can
          // be ended right after that.
          CLAUDE_CODE_EAGER_FLUSH: '1',
          MCP_TIMEOUT: String(SERVER_START_LIMIT_MS),
          // Turns off usage reports, but not the settings that a company manages. Also turns off the runtime's own
          // conversation titles, because each title costs a request to the model.
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        },
        spawnClaudeCodeProcess: ({ args, cwd, env, signal }) =>
          this.#start(executable, args, { cwd, env, signal }, secret),
      },
    });
  }

  send(message: SDKUserMessage): void {
    this.#messages.write(message);
  }

  get isAlive(): boolean {
    return this.#process?.exitCode === null && this.#process.signalCode === null;
  }

  /** Asks the runtime to stop its work and to store the conversation so far. The stream of messages then ends. */
  interrupt(): void {
    this.#isInterrupted = true;
    this.messages.interrupt().catch(() => {}); // the runtime may have ended already
    setTimeout(() => this.kill(), INTERRUPT_LIMIT_MS).unref();
  }

  /**
   * Ends the runtime. If its background commands must continue, the runtime is killed, because a normal end would stop
   * them too.
   */
  close({ leavesCommands = false } = {}): void {
    this.#process?.kill(leavesCommands ? 'SIGKILL' : 'SIGTERM');
  }

  /** Ends the runtime and every process that it has started. */
  kill(): void {
    this.#process?.kill('SIGKILL');
    endProcessesWith(`ZORVA_RUN_ID=${this.id}`);
  }

  /**
   * Passes the external MCP servers to the runtime after its start, and then yields the messages. If the servers were in
   * the options, they would be on the runtime's command line, where every program can read their tokens. The runtime
   * would also replace `${NAME}` in them with variables of the environment.
   */
  async *#afterServers(
    servers: NonNullable<Options['mcpServers']>,
    onSilentServer: RunRequest['onSilentServer'],
  ): AsyncGenerator<SDKUserMessage> {
    const silentServers: string[] = [];
    // Waits, because the SDK asks for the first message before the constructor has set `this.messages`.
    await Promise.resolve();
    try {
      // The runtime returns this result only after it has read the secret, because the result contains the account. So
      // the secret can be erased now.
      await this.messages.initializationResult();
      this.#eraseSecret();
      if (Object.values(servers).some(({ type }) => type !== 'sdk')) {
        const { errors } = await this.messages.setMcpServers(servers);
        for (const [name, error] of Object.entries(errors)) {
          log.debug(`No connection to the MCP server ${name}: ${withoutSecrets(error)}`);
          (/timed out/.test(error) ? silentServers : this.unreachableServers).push(name);
        }
      }
    } catch {
      return; // the stream of messages reports why the runtime has ended
    }
    for await (const message of this.#messages) {
      // Reported only when the user has sent a message, because it adds a warning to the conversation.
      for (const name of silentServers.splice(0)) onSilentServer?.(name);
      yield message;
    }
  }

  /**
   * Erases the content of the file with the secret. The runtime keeps the file open, so the runtime's tools and servers
   * could otherwise read the secret through "/proc".
   */
  #eraseSecret(): void {
    const file = this.#secretFile;
    if (file === undefined) return;
    this.#secretFile = undefined;
    ftruncateSync(file);
    closeSync(file);
  }

  #start(program: string, args: string[], options: SpawnOptions, secret: Secret | undefined): SpawnedProcess {
    const { env, file } = secret ? handOver(secret) : {};
    const child = spawn(program, args, {
      ...options,
      env: { ...options.env, ...env },
      stdio: ['pipe', 'pipe', 'pipe', file ?? 'ignore'],
      windowsHide: true,
    });
    this.#secretFile = file;
    child.once('close', () => this.#eraseSecret());
    if (!hasStreams(child)) throw new Error('Failed to spawn the agent runtime');
    // The SDK may write to the runtime after it has ended. Without this listener, the error of that write would be an
    // uncaught exception. The end of the runtime is reported in another way.
    child.stdin.on('error', () => {});
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // After an interruption, the runtime logs each open question as an error, with many lines of its own source code.
      if (!this.#isInterrupted) log.debug('The runtime wrote:', withoutSecrets(text));
      this.stderr = (this.stderr + text).slice(-10_000);
    });
    this.#process = child;
    this.ended = new Promise((resolve) => {
      child.once('close', resolve);
      // Waits only one more second for "close", because a server that the runtime has started can keep the streams
      // open.
      child.once('exit', () => setTimeout(resolve, 1000));
    });
    return child;
  }
}

/** Checks that the process was started with pipes. */
function hasStreams(child: ChildProcess): child is ChildProcessWithoutNullStreams {
  return child.stdin !== null && child.stdout !== null && child.stderr !== null;
}

/**
 * Passes the secret to the runtime as an open file whose name was already deleted from the disk. If the secret were in
 * an environment variable, every command of the model would inherit it. Windows cannot pass open files in this way.
 */
function handOver({ variable, fileVariable, value }: Secret): { env: Record<string, string>; file?: number } {
  if (process.platform === 'win32') return { env: { [variable]: value } };
  const path = join(tmpdir(), randomUUID());
  const file = openSync(path, 'wx+', 0o600);
  unlinkSync(path);
  try {
    writeSync(file, value, 0);
  } catch (error) {
    closeSync(file); // the write has failed, for example because the disk is full
    throw error;
  }
  return { env: { [fileVariable]: '3' }, file };
}
