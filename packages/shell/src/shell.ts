import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import packageInfo from '../package.json' with { type: 'json' };
import type { FirstWindow } from './browser/browser-process.ts';
import { startBrowser, type Browser } from './browser/browser.ts';
import { BrowserMissingError, findBrowser } from './browser/find-browser.ts';
import { chooseFolderWithSystem } from './desktop/folder-dialog.ts';
import { DesktopNotifications, type Notification } from './desktop/notifications-linux.ts';
import { Emitter } from './emitter.ts';
import { joinPageScripts } from './page-script-options.ts';
import { listFolder } from './pages/list-folder.ts';
import { PageServer } from './pages/page-server.ts';
import type { Bounds, FileChoice, MessageBox, ShellOptions, Size, WindowOptions } from './types.ts';
import { Focus } from './windows/focus.ts';
import type { Received } from './windows/link-end.ts';
import type { ShellPage } from './windows/shell-page.ts';
import { ShellWindow } from './windows/shell-window.ts';

interface ShellEvents {
  /** The user has clicked the application's icon in the dock. Only on macOS. */
  activated: [];
  'no-windows-left': [];
  /** The system has changed between light and dark. */
  dark: [isDark: boolean];
  /** The browser ended and could not be brought back. */
  'browser-lost': [reason: string];
}

type Handler = (from: ShellPage, ...args: unknown[]) => unknown;

/** In milliseconds. If the browser ends twice within this time, it is not started again. */
const shortLife = 60_000;

/**
 * Shows the application's windows as pages of an installed browser. Tested on Linux only: the parts for macOS and Windows
 * follow the documentation of these systems.
 */
export class Shell extends Emitter<ShellEvents> {
  readonly #options: ShellOptions;
  readonly #origin: string;
  readonly #pageBase: string;
  readonly #pageOrigin: string;
  readonly #server: PageServer;
  readonly #windows = new Set<ShellWindow>();
  readonly #focus = new Focus<ShellWindow>();
  readonly #handlers = new Map<string, Handler>();
  readonly #desktopNotifications: DesktopNotifications;
  /** Click handlers of the notifications that the browser shows, by id. */
  readonly #notifications = new Map<string, () => void>();
  #port = 0;
  #pageScripts: string[] = [];
  #browser: Promise<Browser> | null = null;
  /** The browser, once it has started. */
  #current: Browser | undefined;
  /** Resolves when the previous browser is gone. `#endUnusedBrowser` ends a browser when its last window has closed. */
  #formerEnd: Promise<void> | undefined;
  #lastLoss = Number.NEGATIVE_INFINITY;
  #lastPageId = 0;
  #isDark = false;
  #isKeptAwake = false;
  #isDisposed = false;

  constructor(options: ShellOptions) {
    super();
    this.#options = options;
    this.#desktopNotifications = new DesktopNotifications(options);
    this.#origin = `http://${options.id}.localhost`;
    this.#pageBase = options.devServer ?? `${this.#origin}/`;
    this.#pageOrigin = new URL(this.#pageBase).origin;
    const serverOptions = { ...options, origin: this.#origin, pageOrigin: this.#pageOrigin };
    this.#server = new PageServer(serverOptions, (ticket) =>
      this.windows.map(({ page }) => page.link).find((link) => link.ticket === ticket),
    );
  }

  /**
   * Throws a `BrowserMissingError` if no browser is installed. With `firstBounds`, the browser opens a window there while
   * it starts, and the first `open` uses that window. This is much faster than opening one later.
   */
  async start(firstBounds?: Partial<Bounds> & Size): Promise<void> {
    this.#pageScripts = await Promise.all(this.#options.pageScripts.map((file) => readFile(file, 'utf8')));
    this.#port = await this.#server.start();
    try {
      const page = this.#blankPageOf(this.#lastPageId + 1);
      await this.#running(firstBounds && { page, bounds: { x: 10, y: 10, ...firstBounds } });
    } catch (error) {
      this.#server.dispose();
      throw error;
    }
  }

  /** Call this before `dispose`: every page saves what the person has just typed or changed. */
  async savePages(): Promise<void> {
    await Promise.all(this.windows.map(({ page }) => page.link.settle()));
  }

  /** Closes the windows without asking whether they may close, and ends the browser. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    void this.#desktopNotifications.dispose();
    for (const window of this.windows) window.end();
    const browser = await this.#browser?.catch(() => null); // null if the browser did not start
    await Promise.all([browser?.end(), this.#formerEnd]);
    this.#server.dispose();
  }

  /** The open windows, oldest first. */
  get windows(): readonly ShellWindow[] {
    return [...this.#windows];
  }

  get focused(): ShellWindow | null {
    return this.#focus.holder;
  }

  get isDark(): boolean {
    return this.#isDark;
  }

  open(options: WindowOptions): ShellWindow {
    const window = new ShellWindow(++this.#lastPageId, options, {
      focus: this.#focus,
      pageBase: this.#pageBase,
      receive: (from, message, values) => this.#receive(from, message, values),
    });
    this.#windows.add(window);
    window.on('closed', () => {
      this.#windows.delete(window);
      if (this.#windows.size === 0) this.#endUnusedBrowser();
      // Waits for all listeners of `closed`, because one of them may open another window.
      queueMicrotask(() => {
        if (this.#windows.size === 0 && !this.#isDisposed) this.emit('no-windows-left');
      });
    });
    void this.#show(window);
    return window;
  }

  /** Handles the pages' calls on this channel. A page receives the handler's result, or the message of its error. */
  answer(channel: string, handler: Handler): void {
    this.#handlers.set(channel, handler);
  }

  /**
   * Shows the box in the given window, or else in the focused or the oldest one. Returns the index of the chosen
   * button.
   */
  async ask(window: ShellWindow | null, box: MessageBox): Promise<number> {
    const answer = await this.#bringForward(window)?.page.link.ask({ kind: 'message-box', box });
    return typeof answer === 'number' ? answer : (box.cancelButton ?? 0);
  }

  /** Returns the paths, or an empty list if the person chose nothing. */
  async chooseFiles(window: ShellWindow | null, choice: FileChoice = {}): Promise<string[]> {
    return (await this.#bringForward(window)?.chooseFiles(choice)) ?? [];
  }

  async chooseFolder(window: ShellWindow | null, title: string): Promise<string | null> {
    const answer = this.#options.headless ? null : await chooseFolderWithSystem(title);
    if (answer?.kind === 'chosen') return answer.path;
    if (answer?.kind === 'cancelled') return null;
    const path = await this.#bringForward(window)?.page.link.ask({ kind: 'pick-folder', title, start: homedir() });
    return typeof path === 'string' ? path : null;
  }

  /** Prefers the desktop's notification service, because the browser would show its own name as the sender. */
  async notify(notification: Notification, onClick: () => void): Promise<void> {
    const { title, body } = notification;
    const { headless } = this.#options;
    if (!headless && (await this.#desktopNotifications.show(notification, onClick).catch(() => false))) return;
    const { helper } = await this.#running();
    const id = randomUUID(); // random, because a desktop may still show notifications of an earlier run
    this.#notifications.set(id, onClick);
    await helper.call('notifications.create', id, { type: 'basic', title, message: body, iconUrl: 'icon.png' });
  }

  /** Removes the desktop's notification with this key, if there is one. */
  async withdrawNotification(key: string): Promise<void> {
    await this.#desktopNotifications.withdraw(key);
  }

  /** If `isOn` is set, the system does not turn the display off while nobody uses the computer. */
  async keepAwake(isOn: boolean): Promise<void> {
    this.#isKeptAwake = isOn;
    if (!isOn && !this.#browser) return;
    const { helper } = await this.#running();
    await (isOn ? helper.call('power.requestKeepAwake', 'display') : helper.call('power.releaseKeepAwake'));
  }

  /** Focuses the window that is to show a question, because the person might never see the question otherwise. */
  #bringForward(wanted: ShellWindow | null): ShellWindow | undefined {
    const window = wanted ?? this.focused ?? this.windows[0];
    if (!window?.page.isReachable) return undefined;
    if (!window.hasFocus) window.focus();
    return window;
  }

  async #receive(window: ShellWindow, message: Received, values: unknown[]): Promise<unknown> {
    switch (message.kind) {
      case 'call':
      case 'tell': {
        const handler = this.#handlers.get(message.channel);
        if (!handler) throw new Error(`Nothing answers on ${message.channel}`);
        return handler(window.page, ...values);
      }
      case 'list-folder':
        if (!window.page.link.isAsking) throw new Error('No folder is being chosen');
        return listFolder(message.path, message.isNew);
      case 'loaded':
        if (!this.#focus.set(window, message.hasFocus)) window.emit('focus', message.hasFocus);
        return;
      case 'focus':
        this.#focus.set(window, message.hasFocus);
        return;
      case 'dark':
        if (this.#isDark !== message.isDark) this.emit('dark', (this.#isDark = message.isDark));
        return;
      case 'close':
        return window.close();
      case 'leaving':
      case 'new-window':
        return window.emit(message.kind, message.url);
    }
  }

  /** Returns the browser. If none is running, starts one that opens `firstWindow` by itself. */
  #running(firstWindow?: FirstWindow): Promise<Browser> {
    if (this.#isDisposed) return Promise.reject(new Error('The shell has ended'));
    return (this.#browser ??= this.#startBrowser(firstWindow).catch((error: unknown) => {
      this.#browser = null;
      throw error;
    }));
  }

  async #startBrowser(firstWindow?: FirstWindow): Promise<Browser> {
    const { id, name, icon, dataDir, headless = false, debuggingPort = false } = this.#options;
    const program = findBrowser(this.#options.browser);
    if (!program) throw new BrowserMissingError(this.#options.browser);
    await this.#formerEnd; // the previous browser uses the profile until it has ended
    const browser = await startBrowser({
      program,
      dataDir,
      id,
      name,
      icon,
      isHeadless: headless,
      hasDebuggingPort: debuggingPort,
      firstWindow,
      pageOrigin: this.#pageOrigin,
      server: { origin: this.#origin, port: this.#port, cookie: this.#server.cookie },
    });
    void browser.ended.then(({ reason }) => {
      if (browser === this.#current) void this.#onBrowserEnded(reason);
    });
    this.#current = browser;
    browser.on('stray', ({ openerId }) => {
      // On macOS, a click on the application's icon makes the browser open a new tab. No page has opened that tab, so
      // it has no `openerId`.
      if (openerId === undefined) this.emit('activated');
    });
    browser.helper.on('notification-clicked', (clicked) => {
      this.#notifications.get(clicked)?.();
      void browser.helper.call('notifications.clear', clicked);
    });
    browser.helper.on('notification-closed', (closed) => this.#notifications.delete(closed));
    if (this.#isKeptAwake) await browser.helper.call('power.requestKeepAwake', 'display');
    return browser;
  }

  /**
   * Ends the browser when its last window has closed, because most browsers without windows end by themselves anyway.
   * `#formerEnd` makes the next window wait until this browser is gone. On macOS the browser keeps running, with its
   * icon in the dock.
   */
  #endUnusedBrowser(): void {
    if (this.#isDisposed || process.platform === 'darwin') return;
    const browser = this.#browser;
    this.#browser = null;
    this.#current = undefined;
    this.#formerEnd = browser?.then((former) => former.end()).catch(() => {}); // ignores a browser that did not start
    if (this.#isKeptAwake) void this.#running().catch(() => {});
  }

  async #show(window: ShellWindow): Promise<void> {
    let browser: Browser | undefined;
    try {
      const firstWindow = this.#asFirstWindow(window);
      browser = await this.#running(firstWindow);
      const blankPage = firstWindow.page;
      await window.appear(browser, {
        blankPage,
        pageOrigin: this.#pageOrigin,
        schemes: this.#options.schemes ?? {},
        script: joinPageScripts(this.#pageScripts, {
          origin: this.#pageOrigin,
          blankPage,
          linkAddress: this.#server.linkAddress,
          ticket: window.page.link.ticket,
          isDevelopment: this.#options.devServer !== undefined,
          versions: { runtime: process.versions.node, engine: browser.version, shell: packageInfo.version },
        }),
      });
    } catch (error) {
      // If the browser has ended, `#onBrowserEnded` starts another one and shows this window there. So only other
      // failures are reported here.
      if (!browser?.isGone && !this.#isDisposed) this.#giveUp(`The browser opens no window. ${String(error)}`);
    }
  }

  #asFirstWindow({ page, normalBounds }: ShellWindow): FirstWindow {
    return { page: this.#blankPageOf(page.id), bounds: normalBounds };
  }

  /**
   * Returns the address of the window's first, empty page. It contains the page's id, because the shell recognises a
   * new window in the browser only by its address.
   */
  #blankPageOf(pageId: number): string {
    return `${this.#server.blankPage}?${pageId}`;
  }

  #giveUp(reason: string): void {
    for (const { page } of this.windows) page.depart();
    this.emit('browser-lost', reason);
  }

  async #onBrowserEnded(reason: string): Promise<void> {
    this.#browser = null;
    const { windows } = this;
    const [first] = windows;
    // Without open windows there is nothing to restore. The next window starts a new browser.
    if (this.#isDisposed || !first) return;

    const { focused } = this;
    for (const window of windows) window.loseBrowser();
    const hasJustDied = performance.now() - this.#lastLoss < shortLife;
    this.#lastLoss = performance.now();
    if (hasJustDied) return this.#giveUp(`The browser ended twice within a minute. ${reason}`);
    try {
      await this.#running(this.#asFirstWindow(first));
    } catch (error) {
      return this.#giveUp(`The browser ended and does not start again. ${String(error)}`);
    }
    await Promise.all(windows.map((window) => this.#show(window)));
    focused?.focus();
  }
}
