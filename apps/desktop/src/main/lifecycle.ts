import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { removeAbandonedRuntimeFolders, runtimeSignIns, setInterceptorPath } from '@zorva-agent/shared/agent';
import { setConsentQuestion, setRuntimeSignIns, setUrlOpener, type SignInHosts } from '@zorva-agent/shared/auth';
import { getPreferredLlmConnections, getWorkspaces } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { setToolProgramFolder } from '@zorva-agent/shared/mcp';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { claimUrlScheme, openUrl, startHiddenArgument } from '@zorva-agent/shell';
import type { Instance, MessageBox, Shell, Tray } from '@zorva-agent/shell';
import { IPC_CHANNELS } from '../shared/channels.ts';
import { application } from './application.ts';
import { Bridge } from './bridge.ts';
import { startCodexModelRefresh } from './connections/model-discovery.ts';
import { setCrashReportTags } from './crash-reports.ts';
import { findDeepLink, handleDeepLink } from './deep-link.ts';
import { restoreGitBashPath } from './git-bash.ts';
import { registerIpcHandlers } from './handlers/index.ts';
import { getLogFilePath, mainLog } from './logger.ts';
import { Notifications } from './notifications.ts';
import { PowerManager } from './power-manager.ts';
import { prepareFiles } from './prepare-files.ts';
import type { SendToWindows } from './sessions/config-reactions.ts';
import { SessionManager } from './sessions/session-manager.ts';
import { createSystemTray } from './tray.ts';
import { relaunchAtExit } from './updates/relaunch.ts';
import { Updater } from './updates/updater.ts';
import { Versions } from './updates/versions.ts';
import { WindowManager } from './window-manager.ts';
import { saveWindowState, type WindowState } from './window-state.ts';

/** How long a start without a window waits for the tray icon. The desktop's panel may still be starting at login. */
const TRAY_WAIT_MS = 3000;

/**
 * How often changed windows are saved. A page stores a draft 500 ms after the last key, so the session that the window
 * shows is always saved before its draft. Otherwise, the start after a crash could show another session.
 */
const WINDOW_SAVE_MS = 500;

/**
 * How often the application looks for workspaces whose folder was missing, for example because a drive was not
 * connected. When the folder is back, the workspace's hooks and agents start again.
 */
const WORKSPACE_CHECK_MS = 60_000;

/** Starts and ends the services of the main process in the right order. */
export class Lifecycle {
  readonly #shell: Shell;
  readonly #instance: Instance;
  readonly #windows: WindowManager;
  readonly #sessions: SessionManager;
  readonly #updates: Updater;
  /** A message that the first window shows if there is a problem with the configuration. */
  readonly #notice: MessageBox | null;
  #tray: Tray | undefined;
  #stopModelRefresh: (() => void) | undefined;
  #savedWindows: WindowState | undefined;
  /** Resolves to false if the user decides not to quit, because something cannot be saved. */
  #asking: Promise<boolean> | undefined;
  #quitting: Promise<void> | undefined;

  /** Prepares everything that does not need the browser, which is still starting. */
  constructor(shell: Shell, instance: Instance) {
    this.#shell = shell;
    this.#instance = instance;
    setUrlOpener(openUrl);
    setConsentQuestion(async (hosts) => (await shell.ask(null, describeSignIn(hosts))) === 1);
    setRuntimeSignIns(runtimeSignIns);
    setInterceptorPath(join(application.programFolder, 'interceptor.js'));
    setToolProgramFolder(application.programFolder);
    this.#notice = prepareFiles(application.programFolder);

    const bridge = new Bridge(shell);
    const power = new PowerManager(shell);
    const windows = new WindowManager(shell, bridge, (unseen) => sessions.setActiveViewingSession(null, unseen));
    const send: SendToWindows = (workspaceId, channel, ...args) =>
      workspaceId === null
        ? windows.broadcastToAll(channel, ...args)
        : windows.sendToWorkspace(workspaceId, channel, ...args);
    const notifications = new Notifications(shell, windows);
    const sessions = new SessionManager(send, power, (session, question) => {
      // Quitting stops the running answers. It shows no notifications for them, because a click would open nothing.
      if (!this.#quitting) void notifications.tellOf(session, question);
    });
    const quit = () => this.quit();
    const updates = new Updater({
      release: application.release,
      versions: new Versions(application.updatesFolder),
      onChange: (info) => windows.broadcastToAll(IPC_CHANNELS.UPDATE_AVAILABLE, info),
      onProgress: (percent) => windows.broadcastToAll(IPC_CHANNELS.UPDATE_DOWNLOAD_PROGRESS, percent),
      quit,
    });
    registerIpcHandlers(bridge, { shell, windows, sessions, notifications, power, updates, quit });
    this.#windows = windows;
    this.#sessions = sessions;
    this.#updates = updates;
    this.#listenForEnd();
    // Reads the sessions while the browser starts. This also converts files of older versions. A new version does it
    // only after it has started successfully, because the former version may otherwise have to run again.
    if (!application.isOnTrial) void sessions.initialize();
  }

  /** Opens the first windows, and begins the work in the background. */
  async start(argv: string[]): Promise<void> {
    await attempt('restore the Git Bash path', restoreGitBashPath);
    await attempt('create the tray', async () => {
      this.#tray = await createSystemTray(this.#windows, () => void this.quit());
    });
    const staysHidden = argv.includes(startHiddenArgument) && !this.#notice && (await this.#waitForTray());
    if (!staysHidden) this.#windows.restoreWindows();
    this.#followLink(findDeepLink(argv));
    if (!staysHidden && !this.#windows.hasWindows()) this.#windows.focusOrCreateWindow();
    if (this.#notice) void this.#shell.ask(null, this.#notice);
    setInterval(() => this.#saveChangedWindows(), WINDOW_SAVE_MS);
    await attempt('confirm the start', () => this.#updates.confirmStart());
    this.#shell.on('activated', () => this.#windows.focusOrCreateWindow());
    void this.#startBackgroundWork();
  }

  /**
   * Called when the application is started again while it runs. Opens the link in the command line. Without a link,
   * brings a window to the front, because the user is probably looking for it.
   */
  onSecondStart(argv: string[]): void {
    if (this.#quitting) return;
    const link = findDeepLink(argv);
    if (link) this.#followLink(link);
    else if (!argv.includes(startHiddenArgument)) this.#windows.focusOrCreateWindow();
  }

  /**
   * Quits the application. Every way to quit calls this method. A second call waits for the first one. If something
   * cannot be saved, the user decides, except when `isUrgent` is set, because the system does not wait for an answer.
   */
  async quit({ exitCode = 0, isUrgent = false } = {}): Promise<void> {
    if (!isUrgent && !this.#quitting) {
      this.#asking ??= this.#mayEnd().finally(() => (this.#asking = undefined));
      if (!(await this.#asking)) return this.#updates.stayRunning();
    }
    await (this.#quitting ??= this.#end(exitCode));
  }

  async #mayEnd(): Promise<boolean> {
    await attempt('let the pages save', () => this.#shell.savePages());
    if (await this.#sessions.save()) return true;
    if (!this.#windows.hasWindows()) this.#windows.focusOrCreateWindow();
    const answer = await this.#shell.ask(null, {
      title: '保存できていない内容があります',
      message: '会話または下書きの一部をディスクに保存できていません。',
      detail: '今終了すると、その内容は失われます。ディスクの空き容量を確認してください。',
      buttons: ['終了しない', '保存せずに終了'],
      defaultButton: 0,
      cancelButton: 0,
    });
    return answer === 1;
  }

  #listenForEnd(): void {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
      process.on(signal, () => void this.quit({ isUrgent: true }));
    // Saves the sessions that are not saved yet. This runs at every end of the process, except when the process is
    // killed.
    process.on('exit', () => sessionPersistenceQueue.flushAllSync());
    this.#shell.on('browser-lost', (reason) => {
      process.stderr.write(`${reason}\n`);
      void this.quit({ exitCode: 1, isUrgent: true });
    });
    this.#shell.on('no-windows-left', () => {
      if (!this.#tray?.isShown && process.platform !== 'darwin') void this.quit();
    });
  }

  async #waitForTray(): Promise<boolean> {
    const limit = performance.now() + TRAY_WAIT_MS;
    while (this.#tray?.isShown === false && performance.now() < limit) await sleep(50);
    return this.#tray?.isShown === true;
  }

  #followLink(link: string | undefined): void {
    const outcome = link === undefined ? undefined : handleDeepLink(link, this.#windows);
    if (outcome?.success === false) mainLog.warn('Failed to handle deep link:', outcome.error);
  }

  async #startBackgroundWork(): Promise<void> {
    await this.#sessions.initialize();
    await this.#watchWorkspaces();
    setInterval(() => void this.#watchWorkspaces(), WORKSPACE_CHECK_MS);
    await attempt('remove what killed runtimes have left', removeAbandonedRuntimeFolders);
    await attempt('refresh the Codex models', () => (this.#stopModelRefresh = startCodexModelRefresh()));
    await attempt('check the credentials', warnOfLostCredentials);
    await attempt('set the crash report tags', describeConfiguration);
    if (!application.isHeadless)
      await attempt('claim the URL scheme', () => claimUrlScheme(application, application.scheme));
    mainLog.info('App initialized successfully');
    mainLog.info('Debug mode enabled - logs at:', getLogFilePath());
    await attempt('check for updates', () => this.#updates.checkForUpdatesOnLaunch());
  }

  /** Watches the files of all workspaces, including those that no window shows, because their hooks and agents run too. */
  async #watchWorkspaces(): Promise<void> {
    if (this.#quitting) return;
    await attempt('watch the workspaces', async () => {
      for (const { rootPath, id } of getWorkspaces().filter(({ isMissing }) => !isMissing)) {
        await attempt(`watch the workspace ${id}`, () => this.#sessions.setupConfigWatcher(rootPath, id));
      }
    });
  }

  /** Saves which windows are open. Called regularly, because a power cut leaves no time to save them. */
  #saveChangedWindows(): void {
    if (!this.#quitting) this.#saveWindows();
  }

  /** Saves which windows are open. If none has been open since the start, keeps the windows that the last run has saved. */
  #saveWindows(): void {
    const state = this.#windows.getWindowState();
    if (state.windows.length === 0 || isDeepStrictEqual(state, this.#savedWindows)) return;
    this.#savedWindows = state;
    saveWindowState(state);
  }

  async #end(exitCode: number): Promise<void> {
    this.#instance.retire();
    this.#saveWindows(); // before any window is closed, so that the next start opens all of them
    this.#tray?.remove();
    this.#stopModelRefresh?.();
    await attempt('let the pages save', () => this.#shell.savePages());
    await Promise.all([
      attempt('flush sessions', () => this.#sessions.cleanup()),
      attempt('end the browser', () => this.#shell.dispose()),
    ]);
    await attempt('install the update', () => this.#updates.switchToReadyUpdate());
    if (this.#updates.isUpdating()) relaunchAtExit(application.command);
    this.#instance.release(); // only now, so that the next instance finds every session on the disk
    process.exit(exitCode);
  }
}

/** Runs a step, and logs its failure so that the following steps still run. */
async function attempt(what: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    mainLog.error(`Failed to ${what}:`, error);
  }
}

function describeSignIn({ consent, token }: SignInHosts): MessageBox {
  return {
    message: 'サインインの許可を、別のサーバーが受け取ります。',
    detail: [
      `開くページ: ${consent}`,
      `許可を受け取るサーバー: ${token}`,
      '',
      'ページで許可すると、受け取るサーバーは、ページのサービスにあるあなたのアカウントを使えるようになります。どちらも信頼できる場合だけ続けてください。',
    ].join('\n'),
    buttons: ['キャンセル', '続ける'],
    defaultButton: 0,
    cancelButton: 0,
  };
}

async function warnOfLostCredentials(): Promise<void> {
  const { issues } = await getCredentialManager().checkHealth(getPreferredLlmConnections);
  if (issues.length > 0) mainLog.warn('Credential health check failed:', issues);
}

function describeConfiguration(): void {
  const [connection] = getPreferredLlmConnections();
  setCrashReportTags({
    authType: connection?.authType ?? 'unknown',
    providerType: connection?.providerType ?? 'unknown',
    hasCustomEndpoint: String(Boolean(connection?.baseUrl)),
    model: connection?.defaultModel ?? 'default',
    workspaceCount: String(getWorkspaces().length),
  });
}
