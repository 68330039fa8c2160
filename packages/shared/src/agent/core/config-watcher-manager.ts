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
  #callbacks: ConfigWatcherManagerCallbacks;
  #watcher: ConfigWatcher | null = null;

  constructor(config: ConfigWatcherManagerConfig, callbacks: ConfigWatcherManagerCallbacks = {}) {
    this.#config = config;
    this.#callbacks = callbacks;
  }

  start(): void {
    if (this.#watcher) return;
    if (this.#config.isHeadless) return log.debug('Config watching disabled in headless mode');
    this.#watcher = createConfigWatcher(this.#config.workspaceRootPath, this.#createRelay());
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
  updateCallbacks(callbacks: ConfigWatcherManagerCallbacks): void {
    this.#callbacks = { ...this.#callbacks, ...callbacks };
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspaceRootPath;
  }

  #createRelay(): ConfigWatcherCallbacks {
    return {
      onSourceChange: (slug, source) => {
        log.debug(`Source changed: ${slug} ${source ? 'updated' : 'deleted'}`);
        this.#callbacks.onSourceChange?.(slug, source);
      },
      onSourcesListChange: (sources) => {
        log.debug(`Sources list changed: ${sources.length} sources`);
        this.#callbacks.onSourcesListChange?.(sources);
      },
      onSkillChange: (slug, skill) => {
        log.debug(`Skill changed: ${slug} ${skill ? 'updated' : 'deleted'}`);
        this.#callbacks.onSkillChange?.(slug, skill);
      },
      onSkillsListChange: (skills) => {
        log.debug(`Skills list changed: ${skills.length} skills`);
        this.#callbacks.onSkillsListChange?.(skills);
      },
      onWorkspacePermissionsChange: (workspaceId) => {
        log.debug(`Workspace permissions changed: ${workspaceId}`);
        this.#callbacks.onWorkspacePermissionsChange?.(workspaceId);
      },
      onSourcePermissionsChange: (slug) => {
        log.debug(`Source permissions changed: ${slug}`);
        this.#callbacks.onSourcePermissionsChange?.(slug);
      },
      onDefaultPermissionsChange: () => {
        log.debug('Default permissions changed');
        this.#callbacks.onDefaultPermissionsChange?.();
      },
      onValidationError: (file, { errors }) => {
        const messages = errors.map(({ message }) => withoutQuote(message));
        log.debug(`Config validation error: ${file} - ${messages.join(', ')}`);
        this.#callbacks.onValidationError?.(file, messages);
      },
      onError: (file, error) => {
        log.debug(`Config file error: ${file} - ${error.message}`);
        this.#callbacks.onError?.(file, error);
      },
    };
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
