import { hasWorkspace, loadStoredConfig } from '@zorva-agent/shared/config';
import { createLogger } from '@zorva-agent/shared/utils';
import { openUrl, type Bounds, type Shell, type ShellWindow } from '@zorva-agent/shell';
import { IPC_CHANNELS } from '../shared/channels.ts';
import type { EventChannel, Events } from '../shared/events.ts';
import type { Bridge } from './bridge.ts';
import { loadWindowState, USUAL_SIZE, type SavedWindow, type WindowState } from './window-state.ts';

const PAGE = 'index.html';
const FOCUSED_SIZE = { width: 900, height: 700 };
const MINIMUM_SIZE = { width: 800, height: 600 };

/** How long a page may take to answer whether its window may close. After this time, the window is closed anyway. */
const CLOSE_FALLBACK_MS = 3000;
const CRASH_LOOP_MS = 10_000;
const LOAD_RETRIES = 5;
const LOAD_RETRY_MS = 1000;

const log = createLogger('window');

export interface CreateWindowOptions {
  workspaceId: string;
  /** If set, the window is smaller, and its page shows one session without sidebars. */
  focused?: boolean;
  /**
   * The address that the page had when the application quit. The new page gets the query of this address, so that it
   * shows the same view.
   */
  restoreUrl?: string;
  bounds?: Bounds;
}

/**
 * Decides which window shows something, such as the target of a link. If a field is absent, the value of the current
 * window is used.
 */
export interface WindowChoice {
  workspaceId?: string;
  newWindow?: 'focused' | 'full';
  /**
   * The id of a page in the current window. If absent, the focused window is the current one, or the oldest window if
   * none has the focus.
   */
  fromPageId?: number;
}

interface ManagedWindow {
  readonly window: ShellWindow;
  readonly isFocusedMode: boolean;
  /** Empty if no workspace could be read when the window opened. */
  workspaceId: string;
  /** Closes the window if its page does not answer in time. Undefined if the window is not about to close. */
  closeTimer?: NodeJS.Timeout;
}

/** Manages the application's windows: the workspace that each window shows, the events for its page, and how it closes. */
export class WindowManager {
  readonly #shell: Shell;
  readonly #bridge: Bridge;
  readonly #onUnseen: (workspaceId: string) => void;
  /** The windows by the id of their page. The oldest one comes first. */
  readonly #windows = new Map<number, ManagedWindow>();
  #lastClosed: SavedWindow | undefined;
  #lastFocused: ManagedWindow | undefined;

  /**
   * `onUnseen` is called with a workspace id when the user may no longer be looking at a session of that workspace,
   * because the focus has moved. If the window that now has the focus shows the same workspace, its page then reports
   * which session it shows.
   */
  constructor(shell: Shell, bridge: Bridge, onUnseen: (workspaceId: string) => void) {
    this.#shell = shell;
    this.#bridge = bridge;
    this.#onUnseen = onUnseen;
    shell.on('dark', (isDark) => this.broadcastToAll(IPC_CHANNELS.SYSTEM_THEME_CHANGED, isDark));
  }

  createWindow(options: CreateWindowOptions): ShellWindow {
    const { workspaceId, focused = false, bounds = focused ? FOCUSED_SIZE : USUAL_SIZE } = options;
    const window = this.#shell.open({ page: PAGE, query: queryOf(options), bounds, minimumSize: MINIMUM_SIZE });
    const managed: ManagedWindow = { window, workspaceId, isFocusedMode: focused };
    this.#windows.set(window.page.id, managed);
    window.on('focus', (hasFocus) => {
      const { workspaceId } = managed;
      if (hasFocus) this.#lastFocused = managed;
      if (hasFocus || this.#focusedWorkspace !== workspaceId) this.#onUnseen(workspaceId);
      this.#bridge.send(window.page, IPC_CHANNELS.WINDOW_FOCUS_STATE, hasFocus);
    });
    window.on('new-window', openOutside);
    window.on('leaving', openOutside);
    window.on('close-asked', (close) => {
      close.cancel();
      this.#askPageToClose(managed);
    });
    window.on('closed', () => this.#forget(managed));
    reloadAfterFailures(managed);
    log.info(`Created window for workspace ${workspaceId} (focused: ${focused})`);
    return window;
  }

  /** Opens the windows that were open when the application quit. Leaves out windows whose workspace no longer exists. */
  restoreWindows(): void {
    for (const saved of loadWindowState()?.windows ?? []) if (hasWorkspace(saved.workspaceId)) this.#restore(saved);
  }

  /**
   * Brings the window that `WindowChoice` describes to the front, or opens it if there is none. The page of the
   * returned window may still be loading.
   */
  focusOrCreateWindow({ workspaceId, newWindow, fromPageId }: WindowChoice = {}): ShellWindow {
    const staying = [...this.#windows.values()].filter(({ closeTimer }) => closeTimer === undefined);
    const pageId = fromPageId ?? this.#shell.focused?.page.id;
    const atHand = staying.find(({ window }) => window.page.id === pageId) ?? staying[0];
    const existing =
      workspaceId === undefined ? atHand : staying.find((managed) => managed.workspaceId === workspaceId);
    if (existing && !newWindow) {
      loadIfMissing(existing);
      existing.window.focus();
      return existing.window;
    }
    if (!atHand && !newWindow) return this.#reopen(workspaceId);
    return this.createWindow({
      workspaceId: workspaceId ?? atHand?.workspaceId ?? findUsualWorkspace(),
      focused: newWindow === 'focused',
    });
  }

  hasWindows(): boolean {
    return this.#windows.size > 0;
  }

  getWindow(pageId: number): ShellWindow | null {
    return this.#windows.get(pageId)?.window ?? null;
  }

  getAllWindowsForWorkspace(workspaceId: string): ShellWindow[] {
    return this.#of(workspaceId).map(({ window }) => window);
  }

  getWorkspaceForWindow(pageId: number): string | null {
    return this.#windows.get(pageId)?.workspaceId || null;
  }

  /** Stores that a page now shows another workspace. The page has already switched by itself. */
  updateWindowWorkspace(pageId: number, workspaceId: string): void {
    const managed = this.#windows.get(pageId);
    if (!managed) return;
    const former = managed.workspaceId;
    managed.workspaceId = workspaceId;
    log.info(`Updated window ${pageId} from workspace ${former} to ${workspaceId}`);
    if (this.#focusedWorkspace !== former) this.#onUnseen(former);
  }

  /**
   * Makes all windows show this workspace, because the workspaces that they showed no longer exist. Loads their pages
   * again.
   */
  moveAllTo(workspaceId: string): void {
    for (const [pageId, { window, isFocusedMode }] of this.#windows) {
      this.updateWindowWorkspace(pageId, workspaceId);
      window.page.load(PAGE, queryOf({ workspaceId, focused: isFocusedMode }));
    }
  }

  broadcastToAll<Channel extends EventChannel>(channel: Channel, ...args: Events[Channel]): void {
    this.#send(() => true, channel, args);
  }

  sendToWorkspace<Channel extends EventChannel>(workspaceId: string, channel: Channel, ...args: Events[Channel]): void {
    this.#send((managed) => managed.workspaceId === workspaceId, channel, args);
  }

  sendToOthers<Channel extends EventChannel>(pageId: number, channel: Channel, ...args: Events[Channel]): void {
    this.#send(({ window }) => window.page.id !== pageId, channel, args);
  }

  sendToPage<Channel extends EventChannel>(pageId: number, channel: Channel, ...args: Events[Channel]): void {
    this.#send(({ window }) => window.page.id === pageId, channel, args);
  }

  /** Stops the closing of a window, because its page has answered that the window must stay open. */
  cancelClose(pageId: number): void {
    const managed = this.#windows.get(pageId);
    if (!managed) return;
    clearTimeout(managed.closeTimer);
    managed.closeTimer = undefined;
  }

  /** Returns the windows that the next start must open: those that are open now, or the one that was closed last. */
  getWindowState(): WindowState {
    const windows = [...this.#windows.values()].map(describe);
    if (windows.length === 0 && this.#lastClosed) windows.push(this.#lastClosed);
    return { windows, lastFocusedWorkspaceId: this.#lastFocused?.workspaceId };
  }

  #restore({ workspaceId, focused, url, bounds, isMaximized }: SavedWindow): ShellWindow {
    const window = this.createWindow({ workspaceId, focused, restoreUrl: url, bounds });
    if (isMaximized) window.toggleMaximize();
    return window;
  }

  /** Opens the last window again. If it showed another workspace than the wanted one, only its place and size are used. */
  #reopen(workspaceId?: string): ShellWindow {
    const former = this.#findFormerWindow();
    const isWanted = workspaceId === undefined || workspaceId === former?.workspaceId;
    if (former && isWanted && hasWorkspace(former.workspaceId)) return this.#restore(former);
    return this.createWindow({ workspaceId: workspaceId ?? findUsualWorkspace(), bounds: former?.bounds });
  }

  /**
   * Returns the window to open again when no window is open. This is the window that is closing or was closed last. If
   * there was none since the start, it is a window of the application's last run.
   */
  #findFormerWindow(): SavedWindow | undefined {
    const closing = [...this.#windows.values()].at(-1);
    if (closing) return describe(closing);
    if (this.#lastClosed) return this.#lastClosed;
    const { windows = [], lastFocusedWorkspaceId } = loadWindowState() ?? {};
    return windows.find(({ workspaceId }) => workspaceId === lastFocusedWorkspaceId) ?? windows[0];
  }

  get #focusedWorkspace(): string | undefined {
    return this.getWorkspaceForWindow(this.#shell.focused?.page.id ?? -1) ?? undefined;
  }

  #of(workspaceId: string): ManagedWindow[] {
    return [...this.#windows.values()].filter((managed) => managed.workspaceId === workspaceId);
  }

  #send<Channel extends EventChannel>(
    isMeant: (managed: ManagedWindow) => boolean,
    channel: Channel,
    args: Events[Channel],
  ): void {
    for (const managed of this.#windows.values()) {
      if (isMeant(managed)) this.#bridge.send(managed.window.page, channel, ...args);
    }
  }

  #askPageToClose(managed: ManagedWindow): void {
    clearTimeout(managed.closeTimer);
    managed.closeTimer = setTimeout(() => managed.window.destroy(), CLOSE_FALLBACK_MS);
    this.#bridge.send(managed.window.page, IPC_CHANNELS.WINDOW_CLOSE_REQUESTED);
  }

  #forget(managed: ManagedWindow): void {
    clearTimeout(managed.closeTimer);
    this.#windows.delete(managed.window.page.id);
    this.#lastClosed = describe(managed);
    log.info(`Window closed for workspace ${managed.workspaceId}`);
  }
}

/**
 * Returns the id of the workspace that had the focus when the application last quit, or else of the first workspace.
 */
function findUsualWorkspace(): string {
  const { workspaces = [] } = loadStoredConfig() ?? {};
  const last = loadWindowState()?.lastFocusedWorkspaceId;
  return (workspaces.find(({ id }) => id === last) ?? workspaces[0])?.id ?? '';
}

function queryOf({ workspaceId, focused, restoreUrl = '' }: CreateWindowOptions): Record<string, string> {
  const saved = URL.canParse(restoreUrl) ? Object.fromEntries(new URL(restoreUrl).searchParams) : {};
  return { ...saved, workspaceId, ...(focused && { focused: 'true' }) };
}

function describe({ window, workspaceId, isFocusedMode }: ManagedWindow): SavedWindow {
  const mode = {
    ...(window.state === 'maximized' && { isMaximized: true }),
    ...(isFocusedMode && { focused: true }),
  };
  return { type: 'main', workspaceId, bounds: window.normalBounds, ...mode, url: window.page.url };
}

/**
 * Loads a page again when it crashes or does not load. Stops after repeated failures. The browser then shows the
 * failure, with a button to try again.
 */
function reloadAfterFailures(managed: ManagedWindow): void {
  const { window } = managed;
  let lastCrash = Number.NEGATIVE_INFINITY;
  window.on('crashed', () => {
    if (performance.now() - lastCrash > CRASH_LOOP_MS) window.page.reload();
    lastCrash = performance.now();
  });
  let retries = 0;
  window.on('load-failed', (reason) => {
    log.warn('Failed to load renderer:', reason);
    if (retries === LOAD_RETRIES) return;
    log.info(`Loading the page again, attempt ${++retries} of ${LOAD_RETRIES}`);
    setTimeout(() => loadIfMissing(managed), LOAD_RETRY_MS);
  });
}

/** Loads the page again if the window has none, because the page has crashed or did not load. */
function loadIfMissing({ window: { page }, workspaceId, isFocusedMode: focused }: ManagedWindow): void {
  if (!page.isReachable) page.load(PAGE, queryOf({ workspaceId, focused, restoreUrl: page.url }));
}

/** Opens a web or mail address in the user's browser or mail program. Refuses other addresses. */
function openOutside(url: string): void {
  openUrl(url).catch((error: unknown) => log.warn('A link was not opened:', error));
}
