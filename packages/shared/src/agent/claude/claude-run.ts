import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams, type SpawnOptions } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { closeSync, ftruncateSync, openSync, unlinkSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Options, Query, SDKUserMessage, SpawnedProcess } from '@anthropic-ai/claude-agent-sdk';
import { SERVER_START_LIMIT_MS } from '../../source-servers/index.ts';
import { createLogger, endProcessesWith, withoutSecrets } from '../../utils/index.ts';
import { getDefaultOptions } from '../core/claude-options.ts';
import { interceptorEnv } from '../interceptor/index.ts';
import { findConnectionAccess, type ConnectionAccess, type Secret } from '../core/connection-access.ts';

const log = createLogger('claude');

export interface RunRequest {
  message: SDKUserMessage;
  options: Options;
  /** Absent means the default one. */
  connectionSlug?: string;
  envOverrides?: Record<string, string>;
  /** Where the labels of tool calls go. */
  sessionDir?: string;
  /** The server has started, and did not answer in time. */
  onSilentServer?: (name: string) => void;
}

/** Usually it needs a tenth of a second. */
const INTERRUPT_LIMIT_MS = 3000;

export async function startClaudeRun(request: RunRequest): Promise<ClaudeRun> {
  const access = await findConnectionAccess(request.connectionSlug);
  const defaults = await getDefaultOptions();
  // The application starts without it: to load it takes a while.
  const { query } = await import('@anthropic-ai/claude-agent-sdk');
  return new ClaudeRun(query, request, access, defaults);
}

/** One start of the Claude runtime, which answers one message. */
export class ClaudeRun {
  readonly id = randomUUID();
  readonly messages: Query;
  /** What the runtime wrote to its error stream last. */
  stderr = '';
  /** All that it wrote has arrived. */
  ended = Promise.resolve();
  #process: ChildProcess | undefined;
  #isInterrupted = false;
  /** The open file with the secret, until the runtime has read it. */
  #secretFile: number | undefined;

  constructor(
    query: typeof import('@anthropic-ai/claude-agent-sdk').query,
    { message, options, envOverrides, sessionDir, onSilentServer }: RunRequest,
    access: ConnectionAccess,
    defaults: Awaited<ReturnType<typeof getDefaultOptions>>,
  ) {
    const { executable, ...commonOptions } = defaults;
    const { mcpServers = {} } = options;
    this.messages = query({
      prompt: this.#afterServers(mcpServers, message, onSilentServer),
      options: {
        ...commonOptions,
        ...options,
        mcpServers: Object.fromEntries(Object.entries(mcpServers).filter(([, { type }]) => type === 'sdk')),
        env: {
          ...defaults.env,
          ...access.env,
          ...envOverrides,
          ...interceptorEnv({ runId: this.id, sessionDir }),
          // The conversation is stored before the runtime says that it has answered: it can be ended then.
          CLAUDE_CODE_EAGER_FLUSH: '1',
          MCP_TIMEOUT: String(SERVER_START_LIMIT_MS),
          // No reports, no switches from afar, and no titles of its own, each of which is a request to the model.
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        },
        spawnClaudeCodeProcess: ({ args, cwd, env, signal }) =>
          this.#start(executable, args, { cwd, env, signal }, access.secret),
      },
    });
  }

  /** The runtime leaves what it does, and notes in the conversation how far it came. Then its messages end. */
  interrupt(): void {
    this.#isInterrupted = true;
    this.messages.interrupt().catch(() => {}); // It may have ended by itself.
    setTimeout(() => this.kill(), INTERRUPT_LIMIT_MS).unref();
  }

  /** Ends the runtime. If it leaves commands in the background, it gets no time to tidy up: it would end them as well. */
  close({ leavesCommands = false } = {}): void {
    this.#process?.kill(leavesCommands ? 'SIGKILL' : 'SIGTERM');
  }

  /** Ends the runtime, and everything that it has started. */
  kill(): void {
    this.#process?.kill('SIGKILL');
    endProcessesWith(`ZORVA_RUN_ID=${this.id}`);
  }

  /**
   * The servers of the options stand on the runtime's command line, where every program sees their tokens, and it fills
   * `${NAME}` in them from the environment. So those outside this process are told to it once it runs.
   */
  async *#afterServers(
    servers: NonNullable<Options['mcpServers']>,
    message: SDKUserMessage,
    onSilentServer: RunRequest['onSilentServer'],
  ): AsyncGenerator<SDKUserMessage> {
    await Promise.resolve(); // The first message is asked for while the query is still being made.
    try {
      // It answers with the account, and so has read the secret.
      await this.messages.initializationResult();
      this.#eraseSecret();
      if (Object.values(servers).some(({ type }) => type !== 'sdk')) {
        const { errors } = await this.messages.setMcpServers(servers);
        for (const [name, error] of Object.entries(errors)) {
          log.debug(`No connection to the MCP server ${name}: ${withoutSecrets(error)}`);
          if (/timed out/.test(error)) onSilentServer?.(name);
        }
      }
    } catch {
      return; // The runtime has ended, and its messages say why.
    }
    yield message;
  }

  /** The runtime keeps the file open, and its tools and servers could read it through "/proc". */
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
    // The SDK writes on until it has heard of the runtime's end, and does not expect that to fail. The exit tells.
    child.stdin.on('error', () => {});
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // After an interruption, the runtime reports each open question as an error, with pages of its own source code.
      if (!this.#isInterrupted) log.debug('The runtime wrote:', withoutSecrets(text));
      this.stderr = (this.stderr + text).slice(-10_000);
    });
    this.#process = child;
    this.ended = new Promise((resolve) => {
      child.once('close', resolve);
      // A server that it had started may keep the streams open.
      child.once('exit', () => setTimeout(resolve, 1000));
    });
    return child;
  }
}

/** Those of a process that was started with pipes. */
function hasStreams(child: ChildProcess): child is ChildProcessWithoutNullStreams {
  return child.stdin !== null && child.stdout !== null && child.stderr !== null;
}

/**
 * Every command of the model inherits the environment, and could show what is in it. So the runtime gets the secret as
 * its fourth open file, one that has no name any more. Windows knows no such files.
 */
function handOver({ variable, fileVariable, value }: Secret): { env: Record<string, string>; file?: number } {
  if (process.platform === 'win32') return { env: { [variable]: value } };
  const path = join(tmpdir(), randomUUID());
  const file = openSync(path, 'wx+', 0o600);
  unlinkSync(path);
  try {
    writeSync(file, value, 0);
  } catch (error) {
    closeSync(file); // The disk is full.
    throw error;
  }
  return { env: { [fileVariable]: '3' }, file };
}
