import type { LoadedSkill, LoadedSource } from '@zorva-agent/core';
import { debug } from '../utils/index.ts';
import type { ConfigWatcherCallbacks } from './watcher-callbacks.ts';
import { createConfigWatcher, type ConfigWatcher } from './watcher.ts';

export interface ConfigWatcherManagerConfig {
  workspaceRootPath: string;
  /** An agent without a window watches nothing. */
  isHeadless?: boolean;
  onDebug?: (message: string) => void;
}

/** What an agent wants to know of changes on disk. */
export interface ConfigWatcherManagerCallbacks {
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  onSkillChange?: (slug: string, skill: LoadedSkill | null) => void;
  onSkillsListChange?: (skills: LoadedSkill[]) => void;
  onWorkspacePermissionsChange?: (workspaceId: string) => void;
  onSourcePermissionsChange?: (slug: string) => void;
  onDefaultPermissionsChange?: () => void;
  onValidationError?: (file: string, messages: string[]) => void;
  onError?: (file: string, error: Error) => void;
}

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
    if (this.#config.isHeadless) return this.#log('Config watching disabled in headless mode');
    this.#watcher = createConfigWatcher(this.#config.workspaceRootPath, this.#relay());
    this.#log('Config watcher started');
  }

  stop(): void {
    if (!this.#watcher) return;
    this.#watcher.stop();
    this.#watcher = null;
    this.#log('Config watcher stopped');
  }

  isRunning(): boolean {
    return this.#watcher !== null;
  }

  /** Members that are not given stay as they are. */
  updateCallbacks(callbacks: ConfigWatcherManagerCallbacks): void {
    this.#callbacks = { ...this.#callbacks, ...callbacks };
  }

  getWorkspaceRootPath(): string {
    return this.#config.workspaceRootPath;
  }

  #relay(): ConfigWatcherCallbacks {
    const verb = (item: unknown) => (item ? 'updated' : 'deleted');
    return {
      onSourceChange: (slug, source) => {
        this.#log(`Source changed: ${slug} ${verb(source)}`);
        this.#callbacks.onSourceChange?.(slug, source);
      },
      onSourcesListChange: (sources) => {
        this.#log(`Sources list changed: ${sources.length} sources`);
        this.#callbacks.onSourcesListChange?.(sources);
      },
      onSkillChange: (slug, skill) => {
        this.#log(`Skill changed: ${slug} ${verb(skill)}`);
        this.#callbacks.onSkillChange?.(slug, skill);
      },
      onSkillsListChange: (skills) => {
        this.#log(`Skills list changed: ${skills.length} skills`);
        this.#callbacks.onSkillsListChange?.(skills);
      },
      onWorkspacePermissionsChange: (workspaceId) => {
        this.#log(`Workspace permissions changed: ${workspaceId}`);
        this.#callbacks.onWorkspacePermissionsChange?.(workspaceId);
      },
      onSourcePermissionsChange: (slug) => {
        this.#log(`Source permissions changed: ${slug}`);
        this.#callbacks.onSourcePermissionsChange?.(slug);
      },
      onDefaultPermissionsChange: () => {
        this.#log('Default permissions changed');
        this.#callbacks.onDefaultPermissionsChange?.();
      },
      onValidationError: (file, { errors }) => {
        const messages = errors.map(({ message }) => message);
        this.#log(`Config validation error: ${file} - ${messages.join(', ')}`);
        this.#callbacks.onValidationError?.(file, messages);
      },
      onError: (file, error) => {
        this.#log(`Config file error: ${file} - ${error.message}`);
        this.#callbacks.onError?.(file, error);
      },
    };
  }

  #log(message: string): void {
    const line = `[ConfigWatcherManager] ${message}`;
    this.#config.onDebug?.(line);
    debug(line);
  }
}

export function createConfigWatcherManager(
  config: ConfigWatcherManagerConfig,
  callbacks: ConfigWatcherManagerCallbacks = {},
  autoStart = true,
): ConfigWatcherManager {
  const manager = new ConfigWatcherManager(config, callbacks);
  if (autoStart) manager.start();
  return manager;
}
