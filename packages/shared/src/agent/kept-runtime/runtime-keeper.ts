import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { McpServerConfig } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { validateMcpConnection } from '../../mcp/index.ts';
import { getSessionPath } from '../../sessions/index.ts';
import { SERVER_START_LIMIT_MS } from '../../source-servers/index.ts';
import { createLogger, ensureFolder } from '../../utils/index.ts';
import type { ToolCall } from '../gate/tool-call.ts';
import { guardAgainstCrash } from './crash-guard.ts';
import { Loopback } from './loopback.ts';
import { prepareHome } from './runtime-home.ts';
import { RuntimeProcess } from './runtime-process.ts';
import { prepareToolServers, type ToolSettings } from './tool-servers.ts';
import type { Conversation, Runtime, RuntimeKind, Verdict } from './types.ts';
import { deferred, type Deferred } from './waiting.ts';

const log = createLogger('agent');

/** The settings with which a runtime starts. They cannot be changed while it runs. */
export interface RuntimeSettings<Access> {
  access: Access;
  model: string;
  systemPrompt: string;
  folder: string;
  tools: ToolSettings;
}

/** The session that uses the runtime. */
interface RuntimeOwner extends Pick<Conversation, 'shorten' | 'onSilentServer'> {
  workspaceRoot: string;
  sessionId: string;
  env?: Record<string, string>;
  listSessionTools?: () => object[];
  judge(call: ToolCall, cwd: string): Promise<Verdict>;
  callLlm(body: unknown, signal: AbortSignal): Promise<unknown>;
}

interface Kept {
  process: RuntimeProcess;
  loopback: Loopback;
  settings: string;
  servers: Conversation['servers'];
  /** The names of the tool servers whose connection broke. */
  brokenServers: Set<string>;
  /** The running check of lost tool servers. Stays if one of them responds again. */
  check?: Promise<boolean>;
  /** Empty until the runtime has opened the conversation. */
  conversationId: string;
  /** Set until the runtime is used for a message. */
  unused?: {
    /** The id for which the runtime was started. Null for a new conversation, whose id the session does not know yet. */
    requestedId: string | null;
    end: Deferred;
  };
}

/**
 * An idle runtime is ended after this time, because it uses hundreds of megabytes of memory. A new start takes about a
 * second.
 */
const IDLE_LIMIT_MS = 10 * 60_000;

/** How long a message waits for the check of lost tool servers. A later result is used by the next message. */
const CHECK_LIMIT_MS = 2000;

/** Keeps a session's runtime running between turns. Starts a new one if it has ended or its settings have changed. */
export class RuntimeKeeper<Access> {
  readonly #kind: RuntimeKind<Access>;
  readonly #owner: RuntimeOwner;
  #kept: Kept | undefined;
  #lastEnd = Promise.resolve();
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(kind: RuntimeKind<Access>, owner: RuntimeOwner) {
    this.#kind = kind;
    this.#owner = owner;
  }

  /**
   * Returns a running runtime with the conversation of the given id, for a message. The returned id is a new one if the
   * conversation is new, or if the runtime has lost it.
   */
  async provide(
    settings: RuntimeSettings<Access>,
    id: string | null,
    signal: AbortSignal,
  ): Promise<{ runtime: Runtime; conversationId: string }> {
    const kept = await this.#findOrStart(settings, id, signal);
    kept.unused?.end.resolve();
    kept.unused = undefined;
    return { runtime: kept.process.runtime, conversationId: kept.conversationId };
  }

  /** Starts a runtime for the next message, unless the current one fits. The message must wait until this has ended. */
  async prepare(settings: RuntimeSettings<Access>, id: string | null, signal: AbortSignal): Promise<void> {
    await this.#findOrStart(settings, id, signal);
    this.#awaitIdleness();
  }

  /** Ends the runtime if it was only prepared. One that has already answered stays for the next message. */
  endPrepared(): void {
    if (this.#kept?.unused) void this.end();
  }

  /** Called with the name of a tool server whose connection broke. */
  noteBrokenServer(name: string): void {
    this.#kept?.brokenServers.add(name);
  }

  /** Called at the end of a turn. The turn's commands then continue when the runtime ends. */
  rest(): void {
    this.#kept?.process.leaveCommands();
    this.#awaitIdleness();
  }

  /** Ends the runtime and the processes of the current turn. Resolves when the runtime has ended. */
  end(): Promise<void> {
    clearInterval(this.#idleTimer);
    const kept = this.#kept;
    this.#kept = undefined;
    if (kept) {
      this.#lastEnd = kept.process.end();
      kept.loopback.dispose();
    }
    return this.#lastEnd;
  }

  /** Ends the runtime after some idle time, unless one of its commands is still running. */
  #awaitIdleness(): void {
    clearInterval(this.#idleTimer);
    const process = this.#kept?.process;
    if (!process) return;
    this.#idleTimer = setInterval(() => {
      if (!process.hasRunningCommands()) void this.end();
    }, IDLE_LIMIT_MS).unref();
  }

  async #findOrStart(settings: RuntimeSettings<Access>, id: string | null, signal: AbortSignal): Promise<Kept> {
    clearInterval(this.#idleTimer);
    const kept = this.#kept;
    const keptId = kept?.unused ? kept.unused.requestedId : kept?.conversationId;
    const isSame = keptId === id && kept?.settings === JSON.stringify(settings);
    if (isSame && (await kept.process.runtime.isAlive()) && !(await hasReturnedServer(kept))) return kept;
    await this.end(); // two runtimes would write to the same conversation
    signal.throwIfAborted();
    try {
      return await this.#start(settings, id);
    } catch (error) {
      await this.end();
      throw error;
    }
  }

  async #start(settings: RuntimeSettings<Access>, id: string | null): Promise<Kept> {
    const { access, model, systemPrompt, folder, tools } = settings;
    const { workspaceRoot, sessionId, listSessionTools, judge, shorten, onSilentServer, callLlm } = this.#owner;
    const sessionDir = ensureFolder(getSessionPath(workspaceRoot, sessionId));
    const home = prepareHome(join(sessionDir, this.#kind.homeName), this.#kind.conversations);
    const cwd = realpathSync(folder);
    const env = { ...this.#owner.env, ZORVA_SESSION_DIR: sessionDir };
    const process = new RuntimeProcess((place) => this.#kind.create(access, place), { home, cwd, env });
    const loopback = new Loopback();
    const unused = { requestedId: id, end: deferred() };
    const kept: Kept = {
      process,
      loopback,
      settings: JSON.stringify(settings),
      servers: {},
      brokenServers: new Set(),
      conversationId: '',
      unused,
    };
    this.#kept = kept;

    const { runtime, serverMark: mark } = process;
    guardAgainstCrash(mark);
    loopback.serve('/call-llm', callLlm);
    await loopback.start();
    kept.servers = prepareToolServers(tools, { workspaceRoot, sessionId, listSessionTools, home, loopback, mark });
    const conversation: Conversation = {
      model,
      systemPrompt,
      servers: kept.servers,
      judge: (call, where = cwd) => judge(call, where),
      shorten,
      async onSilentServer(name) {
        await unused.end.promise; // the user would otherwise see a warning before the message is sent
        // Also removes the server from the stored settings, because the settings of the next turn will not contain it.
        // If the two differed, the runtime would be restarted.
        const { [name]: _, ...servers } = tools.servers;
        tools.servers = servers;
        kept.settings = JSON.stringify(settings);
        delete kept.servers[name];
        onSilentServer(name);
      },
      serve: (path, answer) => loopback.serve(path, answer),
    };
    await runtime.start(conversation);
    kept.conversationId = await runtime.open(id).catch(async (error: unknown) => {
      if (!id || !(await runtime.isAlive())) throw error;
      log.debug(`${this.#kind.name}: Failed to resume ${id}, starting anew: ${reasonOf(error)}`);
      return runtime.open(null);
    });
    return kept;
  }
}

/**
 * Checks whether a lost tool server responds again. Its tools are then available after a new start, because a runtime
 * connects to its servers only once.
 */
async function hasReturnedServer(kept: Kept): Promise<boolean> {
  const { process, servers, brokenServers } = kept;
  const names = new Set([...brokenServers, ...process.runtime.unreachedServers]);
  const lost = [...names].flatMap((name) => servers[name] ?? []);
  if (lost.length === 0) return false;
  kept.check ??= isAnyResponding(lost).then((hasReturned) => {
    if (!hasReturned) kept.check = undefined;
    return hasReturned;
  });
  return Promise.race([kept.check, sleep(CHECK_LIMIT_MS, false, { ref: false })]);
}

async function isAnyResponding(servers: McpServerConfig[]): Promise<boolean> {
  const options = { timeout: SERVER_START_LIMIT_MS };
  const results = await Promise.all(servers.map((server) => validateMcpConnection(server, options)));
  return results.some((result) => 'tools' in result);
}
