import { existsSync, mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { CONFIG_DIR } from '../directories/index.ts';
import {
  getAppPermissionsDir,
  permissionsConfigCache,
  validateDefaultPermissions,
  validateSourcePermissions,
  validateWorkspacePermissions,
} from '../permissions/index.ts';
import { findSessionHeader, getSessionFilePath } from '../sessions/index.ts';
import { downloadSkillIcon, loadAllSkills, loadSkill, skillNeedsIconDownload, validateSkill } from '../skills/index.ts';
import {
  downloadSourceIcon,
  getSourcePath,
  loadSource,
  loadSourceGuide,
  loadWorkspaceSources,
  sourceNeedsIconDownload,
  validateSource,
} from '../sources/index.ts';
import { downloadStatusIcon, loadStatusConfig, statusNeedsIconDownload } from '../statuses/index.ts';
import { type Coverage, createLogger, ensureFolder, listFolders, perf, tryListFolders } from '../utils/index.ts';
import type { ValidationResult } from '../validation/index.ts';
import {
  getWorkspacePath,
  getWorkspaceSessionsPath,
  getWorkspaceSkillsPath,
  getWorkspaceSourcesPath,
  isValidWorkspace,
  loadWorkspaceConfig,
} from '../workspaces/index.ts';
import { getLlmConnections } from './connections.ts';
import { getPreferencesPath, loadPreferences } from './preferences.ts';
import { watchShared } from './shared-watch.ts';
import { loadStoredConfig } from './stored-config.ts';
import { getAppThemesDir, listThemeFiles, loadAppTheme, loadPresetTheme, loadPresetThemes } from './themes.ts';
import { validateConfig, validatePreferences } from './validate-config.ts';
import {
  configFileAt,
  coversConfigFolder,
  coversWorkspaceFolder,
  workspaceFileAt,
  type WatchedFile,
} from './watched-files.ts';
import type { ConfigWatcherCallbacks } from './watcher-callbacks.ts';

const log = createLogger('config');

/**
 * Changes within this time are reported together, because editors save a file in several steps and a streaming answer
 * rewrites its session constantly.
 */
const DEBOUNCE_MS = 100;

/**
 * Watches the application's files and those of one workspace, and calls a callback for each change, whoever made it.
 */
export class ConfigWatcher {
  readonly workspaceId: string;
  readonly workspaceDir: string;
  readonly #callbacks: ConfigWatcherCallbacks;
  readonly #timers = new Map<string, NodeJS.Timeout>();
  readonly #knownSources = new Set<string>();
  readonly #knownSkills = new Set<string>();
  readonly #knownThemes = new Set<string>();
  #stopWatching: (() => void)[] = [];
  #isRunning = false;
  /** The connections at the last check, as JSON. */
  #lastConnections = '';

  /** An argument without a slash is the name of a folder in the default location. */
  constructor(workspaceIdOrPath: string, callbacks: ConfigWatcherCallbacks) {
    const isPath = /[/\\]/.test(workspaceIdOrPath);
    this.workspaceDir = isPath ? workspaceIdOrPath : getWorkspacePath(workspaceIdOrPath);
    this.workspaceId = workspaceIdOrPath.split(/[/\\]/).at(-1) || workspaceIdOrPath;
    this.#callbacks = callbacks;
  }

  getWorkspaceSlug(): string {
    return this.workspaceId;
  }

  /** Starts watching. Creates the watched folders if possible. */
  start(): void {
    if (this.#isRunning) return;
    const span = perf.span('configWatcher.start', { workspaceId: this.workspaceId });
    const sourcesDir = getWorkspaceSourcesPath(this.workspaceDir);
    const skillsDir = getWorkspaceSkillsPath(this.workspaceDir);
    for (const folder of [getAppThemesDir(), getAppPermissionsDir()]) mkdirSync(folder, { recursive: true });
    try {
      if (isValidWorkspace(this.workspaceDir)) for (const folder of [sourcesDir, skillsDir]) ensureFolder(folder);
    } catch (error) {
      // The drive may be read-only. This is no problem, because folders that are created later are found too.
      log.debug('Cannot complete the workspace:', error);
    }
    this.#isRunning = true;
    span.mark('ensureDir');

    const watch = (folder: string, covers: (path: string) => Coverage, fileAt: typeof configFileAt) =>
      this.#stopWatching.push(watchShared(folder, covers, (path) => this.#schedule(fileAt(path))));
    watch(CONFIG_DIR, coversConfigFolder, configFileAt);
    span.mark('watchGlobalConfigs');
    watch(this.workspaceDir, coversWorkspaceFolder, workspaceFileAt);
    span.mark('watchWorkspaceDir');

    // Lists the existing folders after the watches have started, so that no new folder is missed. The lists are
    // complete before the first report, because every report waits for a timer.
    addAll(this.#knownSources, tryListFolders(sourcesDir));
    span.mark('scanSources');
    addAll(this.#knownSkills, tryListFolders(skillsDir));
    span.mark('scanSkills');
    addAll(
      this.#knownThemes,
      listThemeFiles(getAppThemesDir()).map((name) => basename(name, '.json')),
    );
    span.mark('scanAppThemes');
    const config = loadStoredConfig();
    if (config) this.#lastConnections = JSON.stringify(getLlmConnections());
    span.mark('initLlmConnectionsHash');
    span.end();
  }

  stop(): void {
    if (!this.#isRunning) return;
    this.#isRunning = false;
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    for (const stop of this.#stopWatching.splice(0)) stop();
    for (const known of [this.#knownSources, this.#knownSkills, this.#knownThemes]) known.clear();
  }

  #schedule(file: WatchedFile | undefined): void {
    if (!file) return;
    const key = Object.values(file).join(':');
    clearTimeout(this.#timers.get(key));
    const report = () => {
      this.#timers.delete(key);
      log.debug('Changed:', key);
      try {
        this.#report(file);
      } catch (error) {
        log.error(`Failed to report a change of ${key}:`, error);
      }
    };
    this.#timers.set(key, setTimeout(report, DEBOUNCE_MS));
  }

  #report(file: WatchedFile): void {
    const { workspaceId, workspaceDir } = this;
    const callbacks = this.#callbacks;
    switch (file.kind) {
      case 'config':
        return this.#reportConfig();
      case 'preferences':
        return this.#reportPreferences();
      case 'agents':
        return callbacks.onAgentsChange?.(file.workspaceId);
      case 'app-theme':
        return callbacks.onAppThemeChange?.(loadAppTheme());
      case 'preset-theme':
        return this.#reportPresetTheme(file.id);
      case 'default-permissions':
        permissionsConfigCache.invalidateDefaults();
        callbacks.onDefaultPermissionsChange?.();
        this.#isValid('permissions/default.json', validateDefaultPermissions());
        return;
      case 'workspace-permissions':
        permissionsConfigCache.invalidateWorkspace(workspaceDir);
        callbacks.onWorkspacePermissionsChange?.(workspaceId);
        this.#isValid('permissions.json', validateWorkspacePermissions(workspaceDir));
        return;
      case 'source-permissions':
        permissionsConfigCache.invalidateSource(workspaceDir, file.slug);
        callbacks.onSourcePermissionsChange?.(file.slug);
        this.#isValid(`sources/${file.slug}/permissions.json`, validateSourcePermissions(workspaceDir, file.slug));
        return;
      case 'workspace-config':
        // Listeners read the configuration of the workspace and that of the application. If one of the files is only
        // half written, nothing is reported now, because the rest of the writing causes another report.
        if (!loadWorkspaceConfig(workspaceDir) || !loadStoredConfig()) return;
        return callbacks.onWorkspaceConfigChange?.(workspaceId);
      case 'hooks':
        return callbacks.onHooksConfigChange?.(workspaceId);
      case 'labels':
        return callbacks.onLabelConfigChange?.(workspaceId);
      case 'views':
        return callbacks.onViewsChange?.(workspaceId);
      case 'statuses':
        return this.#reportStatuses();
      case 'status-icon':
        return callbacks.onStatusIconChange?.(workspaceId, file.name);
      case 'sources-folder':
        // Drops the cached rules, because no event reports the rules file when its whole folder is deleted or restored.
        permissionsConfigCache.invalidateWorkspace(workspaceDir);
        return this.#reportSources();
      case 'source-config':
      case 'source-icon':
        return this.#reportSource(file.slug);
      case 'source-guide': {
        const guide = loadSourceGuide(workspaceDir, file.slug);
        if (guide) callbacks.onSourceGuideChange?.(file.slug, guide);
        const source = loadSource(workspaceDir, file.slug);
        if (source) callbacks.onSourceChange?.(file.slug, source);
        return;
      }
      case 'skills-folder':
        return this.#reportSkills();
      case 'skill':
      case 'skill-icon':
        return this.#reportSkill(file.slug);
      case 'session':
        return this.#reportSession(file.id);
    }
  }

  #reportConfig(): void {
    if (!this.#isValid('config.json', validateConfig())) return;
    const config = loadStoredConfig();
    if (!config) return this.#callbacks.onError?.('config.json', new Error('Failed to load config'));
    this.#callbacks.onConfigChange?.(config);
    const connections = getLlmConnections();
    const text = JSON.stringify(connections);
    if (text === this.#lastConnections) return;
    this.#lastConnections = text;
    this.#callbacks.onLlmConnectionsChange?.(connections);
  }

  #reportPreferences(): void {
    if (!this.#isValid('preferences.json', validatePreferences()) || !existsSync(getPreferencesPath())) return;
    this.#callbacks.onPreferencesChange?.(loadPreferences());
  }

  #reportPresetTheme(id: string): void {
    if (existsSync(join(getAppThemesDir(), `${id}.json`))) {
      this.#knownThemes.add(id);
      this.#callbacks.onPresetThemeChange?.(id, loadPresetTheme(id));
    } else if (this.#knownThemes.delete(id)) {
      this.#callbacks.onPresetThemeChange?.(id, null);
    } else return;
    this.#callbacks.onPresetThemesListChange?.(loadPresetThemes());
  }

  #reportStatuses(): void {
    const { workspaceId, workspaceDir } = this;
    const tell = () => this.#callbacks.onStatusConfigChange?.(workspaceId);
    for (const status of loadStatusConfig(workspaceDir).statuses) {
      if (!status.icon || !statusNeedsIconDownload(workspaceDir, status)) continue;
      this.#after(downloadStatusIcon(workspaceDir, status.id, status.icon), tell);
    }
    tell();
  }

  #reportSource(slug: string): void {
    // A deleted source is reported through the change of its parent folder.
    if (!existsSync(getSourcePath(this.workspaceDir, slug))) return;
    this.#isValid(`sources/${slug}/config.json`, validateSource(this.workspaceDir, slug));
    const source = loadSource(this.workspaceDir, slug);
    this.#callbacks.onSourceChange?.(slug, source);
    if (!source?.config.icon || !sourceNeedsIconDownload(this.workspaceDir, slug, source.config)) return;
    this.#after(downloadSourceIcon(this.workspaceDir, slug, source.config.icon), () =>
      this.#callbacks.onSourceChange?.(slug, loadSource(this.workspaceDir, slug)),
    );
  }

  #reportSkill(slug: string): void {
    const skill = loadSkill(this.workspaceDir, slug);
    this.#callbacks.onSkillChange?.(slug, skill);
    if (!skill && existsSync(join(getWorkspaceSkillsPath(this.workspaceDir), slug, 'SKILL.md'))) {
      this.#isValid(`skills/${slug}/SKILL.md`, validateSkill(this.workspaceDir, slug));
    }
    if (!skill?.metadata.icon || !skillNeedsIconDownload(skill)) return;
    this.#after(downloadSkillIcon(skill.path, skill.metadata.icon), () =>
      this.#callbacks.onSkillChange?.(slug, loadSkill(this.workspaceDir, slug)),
    );
  }

  #reportSession(id: string): void {
    // Returns before the file is read if nobody listens. Every agent has a watcher, and sessions are written
    // constantly.
    if (!this.#callbacks.onSessionMetadataChange) return;
    const header = findSessionHeader(getSessionFilePath(this.workspaceDir, id));
    // If the workspace's folder is missing too, the drive is not connected and the session is not deleted.
    const isDeleted = !header && existsSync(getWorkspaceSessionsPath(this.workspaceDir));
    if (header || isDeleted) this.#callbacks.onSessionMetadataChange(id, header);
  }

  #reportSources(): void {
    const { workspaceDir } = this;
    const tell = (slug: string, isThere: boolean) => {
      const source = isThere ? loadSource(workspaceDir, slug) : null;
      // A new folder without a configuration is reported later, when that file is written.
      if (source || !isThere) this.#callbacks.onSourceChange?.(slug, source);
    };
    this.#reportFolders('sources', this.#knownSources, tell, (isThere) =>
      this.#callbacks.onSourcesListChange?.(isThere ? loadWorkspaceSources(workspaceDir) : []),
    );
  }

  #reportSkills(): void {
    const { workspaceDir } = this;
    const tell = (slug: string, isThere: boolean) => {
      const skill = isThere ? loadSkill(workspaceDir, slug) : null;
      if (skill || !isThere) this.#callbacks.onSkillChange?.(slug, skill);
    };
    this.#reportFolders('skills', this.#knownSkills, tell, (isThere) =>
      this.#callbacks.onSkillsListChange?.(isThere ? loadAllSkills(workspaceDir) : []),
    );
  }

  /** Reports each folder that was added or removed, and then the whole list. */
  #reportFolders(
    name: 'sources' | 'skills',
    known: Set<string>,
    tell: (slug: string, isThere: boolean) => void,
    tellList: (isThere: boolean) => void,
  ): void {
    const folder = join(this.workspaceDir, name);
    try {
      const current = new Set(listFolders(folder));
      for (const slug of current) {
        if (known.has(slug)) continue;
        known.add(slug);
        tell(slug, true);
      }
      for (const slug of known) {
        if (current.has(slug)) continue;
        known.delete(slug);
        tell(slug, false);
      }
      tellList(existsSync(folder));
    } catch (error) {
      log.debug(`Config file error: ${name}/ -`, error);
      this.#callbacks.onError?.(`${name}/`, error instanceof Error ? error : new Error(String(error)));
    }
  }

  #isValid(file: string, result: ValidationResult): boolean {
    if (result.valid) return true;
    // Logs only the positions of the errors, because a parser's message quotes the file, which may contain keys.
    log.debug(`Config validation error: ${file} - ${result.errors.map(({ path }) => path || 'file').join(', ')}`);
    this.#callbacks.onValidationError?.(file, result);
    return false;
  }

  /** Calls `tell` after the icon has been downloaded. */
  #after(download: Promise<string | null>, tell: () => void): void {
    download
      .then((path) => {
        if (path && this.#isRunning) tell();
      })
      .catch((error: unknown) => log.error('Failed to report an icon:', error));
  }
}

export function createConfigWatcher(workspaceIdOrPath: string, callbacks: ConfigWatcherCallbacks): ConfigWatcher {
  const watcher = new ConfigWatcher(workspaceIdOrPath, callbacks);
  watcher.start();
  return watcher;
}

function addAll(known: Set<string>, names: string[]): void {
  for (const name of names) known.add(name);
}
