import { setTimeout as sleep } from 'node:timers/promises';
import {
  createConfigWatcher,
  LlmConnectionSchema,
  loadStoredConfig,
  type ConfigWatcher,
  type ConfigWatcherCallbacks,
} from '@zorva-agent/shared/config';
import { listLabels } from '@zorva-agent/shared/labels/storage';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { loadAllSkills } from '@zorva-agent/shared/skills';
import { listStatuses } from '@zorva-agent/shared/statuses';
import { isFolder } from '@zorva-agent/shared/utils';
import { isValidWorkspace } from '@zorva-agent/shared/workspaces';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { EventChannel, Events } from '../../shared/events.ts';
import { loadPageSources } from '../page-sources.ts';
import type { AutomationOf } from './automation/automation.ts';
import { createStatusLookup, loadAddedSession, loadAddedWorkspace } from './conversation/loading.ts';
import { forgetDeletedSession } from './list/deletion.ts';
import { isSessionBeingViewed, markSessionRead } from './list/read-state.ts';
import type { ManagedSession } from './session/managed-session.ts';
import type { SessionRegistry } from './session/session-registry.ts';
import { takeOverChanges } from './storage/changes-by-others.ts';
import { isAheadOfFile } from './storage/persistence.ts';

/** How long another program, such as git or a sync tool, may take to delete or replace a session's folder. */
const REPLACEMENT_MS = 3000;

/** Sends an event to the windows that show the workspace. Null stands for all windows. */
export type SendToWindows = <Channel extends EventChannel>(
  workspaceId: string | null,
  channel: Channel,
  ...args: Events[Channel]
) => void;

/**
 * Watches the files of every workspace, and applies changes to the windows and the sessions. Agents are not updated
 * here, because each turn reads the sources again.
 */
export class ConfigReactions {
  readonly #registry: SessionRegistry;
  readonly #send: SendToWindows;
  readonly #automationOf: AutomationOf;
  readonly #isTypedIn: (session: ManagedSession) => boolean;
  /** By workspace id, because a folder that is added again gets a new id. */
  readonly #watchers = new Map<string, ConfigWatcher>();

  constructor(
    registry: SessionRegistry,
    sendToWindows: SendToWindows,
    automationOf: AutomationOf = () => undefined,
    isTypedIn: (session: ManagedSession) => boolean = () => false,
  ) {
    this.#registry = registry;
    this.#send = sendToWindows;
    this.#automationOf = automationOf;
    this.#isTypedIn = isTypedIn;
  }

  /** Watches a workspace until `dispose`. Further calls for the same workspace do nothing. */
  setupConfigWatcher(workspaceRootPath: string, workspaceId: string): void {
    if (this.#watchers.has(workspaceId)) return;
    loadAddedWorkspace(this.#registry, workspaceId);
    if (isValidWorkspace(workspaceRootPath)) ensureLabelsFile(workspaceRootPath);
    const callbacks = {
      // Every watcher also sees the application's own files, so only the first one reports them.
      ...(this.#watchers.size === 0 && this.#createApplicationCallbacks()),
      ...this.#createCallbacks(workspaceRootPath, workspaceId),
    };
    this.#watchers.set(workspaceId, createConfigWatcher(workspaceRootPath, callbacks));
  }

  dispose(): void {
    for (const watcher of this.#watchers.values()) watcher.stop();
    this.#watchers.clear();
  }

  #createApplicationCallbacks(): ConfigWatcherCallbacks {
    const send = this.#send;
    return {
      onConfigChange: () => send(null, IPC_CHANNELS.SETTINGS_CHANGED),
      onPreferencesChange: () => send(null, IPC_CHANNELS.SETTINGS_CHANGED),
      onValidationError: (file) => {
        if (file === 'config.json' && canShowConfig()) send(null, IPC_CHANNELS.SETTINGS_CHANGED);
      },
      onAgentsChange: (workspaceId) => {
        this.#automationOf(workspaceId)?.reloadHeartbeats();
        send(null, IPC_CHANNELS.AGENTS_CHANGED, workspaceId);
      },
      onLlmConnectionsChange: () => send(null, IPC_CHANNELS.LLM_CONNECTIONS_CHANGED),
      onAppThemeChange: (theme) => send(null, IPC_CHANNELS.THEME_APP_CHANGED, theme),
      onDefaultPermissionsChange: () => send(null, IPC_CHANNELS.DEFAULT_PERMISSIONS_CHANGED, null),
    };
  }

  #createCallbacks(rootPath: string, workspaceId: string): ConfigWatcherCallbacks {
    const send = this.#send;
    const automation = () => this.#automationOf(workspaceId);
    const sendSources = () => send(workspaceId, IPC_CHANNELS.SOURCES_CHANGED, loadPageSources(rootPath));
    const sendSkills = () => send(workspaceId, IPC_CHANNELS.SKILLS_CHANGED, loadAllSkills(rootPath));
    const tellOfStatuses = () => send(null, IPC_CHANNELS.STATUSES_CHANGED, workspaceId);
    let statusIds = new Set(listStatuses(rootPath).map(({ id }) => id));
    const tellOfLabels = () => send(null, IPC_CHANNELS.LABELS_CHANGED, workspaceId);
    return {
      onWorkspaceConfigChange: () => {
        // If the workspace's drive was just connected, its sessions are not loaded yet.
        loadAddedWorkspace(this.#registry, workspaceId);
        send(null, IPC_CHANNELS.SETTINGS_CHANGED);
      },
      onSourceChange: sendSources,
      onSourcesListChange: sendSources,
      onSourcePermissionsChange: sendSources,
      onSkillChange: sendSkills,
      onSkillsListChange: sendSkills,
      onStatusConfigChange: () => {
        tellOfStatuses();
        const before = statusIds;
        statusIds = new Set(listStatuses(rootPath).map(({ id }) => id));
        const changedIds = [...before, ...statusIds].filter((id) => !before.has(id) || !statusIds.has(id));
        tellOfShownStatuses(this.#registry, rootPath, changedIds);
      },
      onStatusIconChange: tellOfStatuses,
      onLabelConfigChange: () => {
        tellOfLabels();
        void automation()?.hookSystem.emitLabelConfigChange();
      },
      onHooksConfigChange: () => {
        automation()?.reloadHooks();
        // There is no event for hooks. The windows only need to know whether the file can be read.
        send(null, IPC_CHANNELS.SETTINGS_CHANGED);
      },
      // There is no event for views, so a change of the views is sent as a change of the labels.
      onViewsChange: tellOfLabels,
      onWorkspacePermissionsChange: () => send(workspaceId, IPC_CHANNELS.DEFAULT_PERMISSIONS_CHANGED, null),
      onSessionMetadataChange: (sessionId, header) => {
        const session = this.#registry.get(sessionId);
        if (!session && header) loadAddedSession(this.#registry, workspaceId, sessionId);
        // The registry may contain this session from another workspace, because a copied workspace has sessions with
        // the same ids.
        if (session?.workspace.rootPath !== rootPath) return;
        const isAhead = isAheadOfFile(session);
        if (!header && !isAhead) return void this.#handleDeletedFile(session);
        takeOverChanges(session);
        if (isAhead) return; // The hooks run after the next save.
        // Another instance marks its answer as unread, although the user may be reading the answer here.
        if (session.hasUnread && isSessionBeingViewed(session)) void markSessionRead(session);
        automation()?.noticeChanges(session);
      },
    };
  }

  /** Removes the session if its whole folder was deleted. Writes the file again if only the file was deleted. */
  async #handleDeletedFile(session: ManagedSession): Promise<void> {
    const { id, workspace } = session;
    const isFolderThere = () => isFolder(getSessionPath(workspace.rootPath, id));
    // The session stays open during this time, because the folder may return. It also stays while the user types in it,
    // because the window would otherwise show another session, and the next keys would be lost.
    do await sleep(REPLACEMENT_MS, undefined, { ref: false });
    while (this.#isTypedIn(session) && !isFolderThere());
    if (this.#registry.get(id) !== session) return;
    if (isFolderThere()) takeOverChanges(session);
    else if (!isAheadOfFile(session)) await forgetDeletedSession(this.#registry, session);
  }
}

/**
 * Checks whether windows can use the configuration. The watcher also reports a configuration as invalid if `createdAt`
 * is missing, which can happen in a file that was written by hand. Windows do not need that field.
 */
function canShowConfig(): boolean {
  const config = loadStoredConfig();
  const connections = LlmConnectionSchema.array().optional();
  return config !== null && connections.safeParse(config.llmConnections).success;
}

/**
 * Writes the default labels if there are none. Call this before the file is watched, because hooks would otherwise
 * react to the change.
 */
function ensureLabelsFile(rootPath: string): void {
  try {
    listLabels(rootPath);
  } catch {
    // The file exists but is damaged. That is reported where the labels are used.
  }
}

/**
 * Tells the windows which status to show after the workspace's statuses have changed. A session with a removed status
 * is shown as "todo". Its file keeps the removed status, because the user may add that status again.
 */
function tellOfShownStatuses(registry: SessionRegistry, rootPath: string, changedIds: string[]): void {
  const statusOf = createStatusLookup();
  for (const session of registry.all()) {
    if (session.workspace.rootPath !== rootPath || !changedIds.includes(session.sessionStatus ?? 'todo')) continue;
    session.tell({ type: 'session_status_changed', sessionStatus: statusOf(session) });
  }
}
