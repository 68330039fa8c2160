import { randomUUID } from 'node:crypto';
import { childEnvironment } from '../../mcp/child-environment.ts';
import { endProcessesWith, findProcessesWith } from '../../utils/index.ts';
import { safeGitEnvironment } from '../core/git-environment.ts';
import { makePrivateFolder, removePrivate } from './private-folders.ts';
import type { Runtime, RuntimeKind, RuntimePlace } from './types.ts';

/** The user may have these for a command-line tool, with another account or provider, or without any question. */
const OTHER_SETTINGS = /^(?:CODEX_(?!CA_)|OPENAI_BASE_URL$|COPILOT_(?!API_URL$|DEBUG_GITHUB_API_URL$))/;

/** A runtime with all that it starts. */
export class RuntimeProcess<Started extends Pick<Runtime, 'kill'> = Runtime> {
  readonly runtime: Started;
  /** In the environment of everything that belongs to it. */
  readonly mark = { ZORVA_RUN_ID: randomUUID() };
  /** In that of its tool servers, which inherit nothing from Codex. */
  readonly serverMark = { ...this.mark, ZORVA_SERVER_OF: this.mark.ZORVA_RUN_ID };
  #ending: Promise<void> | undefined;
  /** Commands that earlier turns have left in the background. */
  #left: ReadonlySet<number> = new Set();

  constructor(create: (place: RuntimePlace) => Started, place: RuntimePlace) {
    const inherited = Object.entries(childEnvironment()).filter(([name]) => !OTHER_SETTINGS.test(name));
    const env = { ...Object.fromEntries(inherited), ...safeGitEnvironment(), ...place.env, ...this.mark };
    this.runtime = create({ ...place, env });
  }

  /** Something runs besides the runtime and its tool servers: a development server that the user asked for, say. */
  hasRunningCommands(): boolean {
    if (process.platform === 'win32') return true; // There is no telling, and such a server must not be ended.
    return this.#findCommands().length > 0;
  }

  /** A turn has ended by itself. What still runs then outlives the runtime. */
  leaveCommands(): void {
    this.#left = new Set(this.#findCommands());
  }

  /** Everything is told to end before the first wait: the application may be about to exit. */
  end(): Promise<void> {
    if (!this.#ending) {
      endProcessesWith(`ZORVA_RUN_ID=${this.mark.ZORVA_RUN_ID}`, this.#left);
      this.#ending = this.runtime.kill();
    }
    return this.#ending;
  }

  #findCommands(): number[] {
    const find = (name: string) => findProcessesWith(`${name}=${this.mark.ZORVA_RUN_ID}`);
    const servers = new Set(find('ZORVA_SERVER_OF').map(({ pid }) => pid));
    // The runtime itself is this process's child.
    return find('ZORVA_RUN_ID').flatMap(({ pid, parent }) => (servers.has(pid) || parent === process.pid ? [] : pid));
  }
}

/** For work that is no part of a conversation. */
export async function withPassingRuntime<Access, Value>(
  kind: RuntimeKind<Access>,
  connectionSlug: string,
  work: (runtime: Runtime) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  const access = await kind.findAccess(connectionSlug);
  return withPassingProcess((place) => kind.create(access, place), work, signal);
}

/** The runtime sees no project, and nothing of it stays. */
export async function withPassingProcess<Started extends Pick<Runtime, 'kill'>, Value>(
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
