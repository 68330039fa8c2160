import { randomUUID } from 'node:crypto';
import { childEnvironment } from '../../mcp/child-environment.ts';
import { endProcessesWith, findProcessesWith } from '../../utils/index.ts';
import { commandEnvironment } from '../core/command-environment.ts';
import { makePrivateFolder, removePrivate } from './private-folders.ts';
import type { Runtime, RuntimeKind, RuntimePlace } from './types.ts';

/**
 * Variables that the runtime must not inherit. The user may have set them for a command-line tool, with another
 * account, provider or permission setting.
 */
const OTHER_SETTINGS = /^(?:CODEX_(?!CA_)|OPENAI_BASE_URL$|COPILOT_(?!API_URL$|DEBUG_GITHUB_API_URL$))/;

/** A runtime and all processes that it starts. */
export class RuntimeProcess<Started extends Pick<Runtime, 'kill'> = Runtime> {
  readonly runtime: Started;
  /** An environment variable that marks all processes of the runtime. */
  readonly mark = { ZORVA_RUN_ID: randomUUID() };
  /**
   * Environment variables that mark the tool servers of the runtime. Each server gets them explicitly, because Codex
   * does not pass on its own environment to servers.
   */
  readonly serverMark = { ...this.mark, ZORVA_SERVER_OF: this.mark.ZORVA_RUN_ID };
  #ending: Promise<void> | undefined;
  /** The process ids of commands that earlier turns have left in the background. */
  #left: ReadonlySet<number> = new Set();

  constructor(create: (place: RuntimePlace) => Started, place: RuntimePlace) {
    const inherited = Object.entries(childEnvironment()).filter(([name]) => !OTHER_SETTINGS.test(name));
    const env = { ...Object.fromEntries(inherited), ...commandEnvironment(), ...place.env, ...this.mark };
    this.runtime = create({ ...place, env });
  }

  /**
   * Checks for processes other than the runtime and its tool servers, such as a development server that the user asked
   * for.
   */
  hasRunningCommands(): boolean {
    // On Windows, these processes cannot be found, so the result is always `true`. Otherwise a development server would
    // be ended together with the idle runtime.
    if (process.platform === 'win32') return true;
    return this.#findCommands().length > 0;
  }

  /**
   * Remembers the commands that still run, so that `end` does not end them. Called when a turn has ended without a
   * stop.
   */
  leaveCommands(): void {
    this.#left = new Set(this.#findCommands());
  }

  /**
   * Ends all processes. The signals are sent before the first `await`, because the application may exit right after
   * this call.
   */
  end(): Promise<void> {
    if (!this.#ending) {
      endProcessesWith(`ZORVA_RUN_ID=${this.mark.ZORVA_RUN_ID}`, this.#left);
      this.#ending = this.runtime.kill();
    }
    return this.#ending;
  }

  #findCommands(): number[] {
    const { ZORVA_RUN_ID: id } = this.mark;
    // Leaves out the tool servers, and the runtime itself, whose parent is this process.
    const others = findProcessesWith(`ZORVA_RUN_ID=${id}`, `ZORVA_SERVER_OF=${id}`);
    return others.flatMap(({ pid, parent }) => (parent === process.pid ? [] : pid));
  }
}

/** Runs a task on a new runtime that ends afterwards. */
export async function withTemporaryRuntime<Access, Value>(
  kind: RuntimeKind<Access>,
  connectionSlug: string,
  work: (runtime: Runtime) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  const access = await kind.findAccess(connectionSlug);
  return withTemporaryProcess((place) => kind.create(access, place), work, signal);
}

/** Runs a task on a new process in an empty private folder, which is deleted afterwards. */
export async function withTemporaryProcess<Started extends Pick<Runtime, 'kill'>, Value>(
  create: (place: RuntimePlace) => Started,
  work: (runtime: Started) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  signal?.throwIfAborted();
  const home = makePrivateFolder();
  const running = new RuntimeProcess(create, { home, cwd: home, env: {} });
  const end = () => {
    void running.end();
    removePrivate(home);
  };
  signal?.addEventListener('abort', end);
  process.once('exit', end);
  try {
    return await work(running.runtime);
  } finally {
    signal?.removeEventListener('abort', end);
    process.off('exit', end);
    await running.end();
    removePrivate(home);
  }
}
