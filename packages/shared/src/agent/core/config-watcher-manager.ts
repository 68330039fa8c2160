import { createConfigWatcher, type ConfigWatcher, type ConfigWatcherCallbacks } from '../../config/index.ts';
import { createLogger } from '../../utils/index.ts';

const log = createLogger('agent');

interface ConfigWatcherManagerConfig {
  workspaceRootPath: string;
  isHeadless?: boolean;
}

/** Callbacks for changes of the files that an agent works with. */
type ConfigWatcherManagerCallbacks = Pick<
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
  /** The errors quote nothing from the file, because it can contain keys. */
  onValidationError?: (file: string, errors: string[]) => void;
};

/** Watches the workspace's files for one agent. */
export class ConfigWatcherManager {
  readonly #config: ConfigWatcherManagerConfig;
  /** The watcher reads these callbacks at each change, so they can be replaced while it runs. */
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

  /** Replaces the given callbacks and keeps the others. Takes effect with the next change. */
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

/**
 * Removes the quotation from an error of the JSON parser (`Unexpected token 's', "{"key": s"... is not valid JSON`),
 * because it can contain a key.
 */
function withoutQuote(message: string): string {
  return message.replace(/, (\.\.\.)?".*" ?(\.\.\.)? is not valid JSON$/s, '');
}
