import { createConfigWatcher, type ConfigWatcher, type ConfigWatcherCallbacks } from '../../config/index.ts';
import { createLogger } from '../../utils/index.ts';

const log = createLogger('agent');

export interface ConfigWatcherManagerConfig {
  workspaceRootPath: string;
  isHeadless?: boolean;
}

/** What an agent hears of the files that it works with. */
export type ConfigWatcherManagerCallbacks = Pick<
  ConfigWatcherCallbacks,
  | 'onSourceChange'
  | 'onSourcesListChange'
  | 'onSkillChange'
  | 'onSkillsListChange'
  | 'onWorkspacePermissionsChange'
  | 'onSourcePermissionsChange'
  | 'onDefaultPermissionsChange'
  | 'onError'
> & {
  /** In words that quote nothing from the file. */
  onValidationError?: (file: string, errors: string[]) => void;
};

/** An agent's watch on its workspace's files. */
export class ConfigWatcherManager {
  readonly #config: ConfigWatcherManagerConfig;
  /** The watcher looks here at each change. */
  readonly #callbacks: ConfigWatcherCallbacks = {};
  #watcher: ConfigWatcher | null = null;

  constructor(config: ConfigWatcherManagerConfig, callbacks: ConfigWatcherManagerCallbacks = {}) {
    this.#config = config;
    this.updateCallbacks(callbacks);
  }

  start(): void {
    if (this.#watcher) return;
    if (this.#config.isHeadless) return log.debug('Config watching disabled in headless mode');
    this.#watcher = createConfigWatcher(this.#config.workspaceRootPath, this.#callbacks);
    log.debug('Config watcher started');
  }

  stop(): void {
    if (!this.#watcher) return;
    this.#watcher.stop();
    this.#watcher = null;
    log.debug('Config watcher stopped');
  }

  isRunning(): boolean {
    return this.#watcher !== null;
  }

  /** From the next change on. What is not given stays. */
  updateCallbacks({ onValidationError, ...callbacks }: ConfigWatcherManagerCallbacks): void {
    Object.assign(this.#callbacks, callbacks);
    if (!onValidationError) return;
    this.#callbacks.onValidationError = (file, { errors }) =>
      onValidationError(
        file,
        errors.map(({ message }) => withoutQuote(message)),
      );
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspaceRootPath;
  }
}

export function createConfigWatcherManager(
  config: ConfigWatcherManagerConfig,
  callbacks?: ConfigWatcherManagerCallbacks,
  autoStart = true,
): ConfigWatcherManager {
  const manager = new ConfigWatcherManager(config, callbacks);
  if (autoStart) manager.start();
  return manager;
}

/** The JSON parser quotes what it cannot read (`Unexpected token 's', "{"key": s"... is not valid JSON`): it may be a key. */
function withoutQuote(message: string): string {
  return message.replace(/, (\.\.\.)?".*" ?(\.\.\.)? is not valid JSON$/s, '');
}
