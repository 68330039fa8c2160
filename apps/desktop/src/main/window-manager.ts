import type { Shell, ShellWindow } from '@zorva-agent/shell';
import { openUrl } from '@zorva-agent/shell';
import { IPC_CHANNELS } from '../shared/channels.ts';
import type { EventChannel, Events } from '../shared/events.ts';
import type { Bridge } from './bridge.ts';

/** How long a page may take to agree to a close before its window goes all the same. */
const CLOSE_FALLBACK_MS = 3000;
const CRASH_LOOP_MS = 10_000;

/** Opens the application's windows, tells their pages what happens to them, and lets a page finish before it closes. */
export class WindowManager {
  readonly #shell: Shell;
  readonly #bridge: Bridge;
  readonly #closeTimers = new Map<ShellWindow, NodeJS.Timeout>();

  constructor(shell: Shell, bridge: Bridge) {
    this.#shell = shell;
    this.#bridge = bridge;
  }

  createWindow(): ShellWindow {
    const window = this.#shell.open({
      page: 'index.html',
      bounds: { width: 1400, height: 900 },
      minimumSize: { width: 800, height: 600 },
    });
    window.on('focus', (hasFocus) => this.#bridge.send(window.page, IPC_CHANNELS.WINDOW_FOCUS_STATE, hasFocus));
    window.on('load-failed', (reason) => console.error('Failed to load renderer:', reason));
    window.on('new-window', openOutside);
    window.on('leaving', openOutside);
    window.on('close-asked', (close) => {
      close.cancel();
      this.#askPageToClose(window);
    });
    window.on('closed', () => this.#forgetClose(window));
    reloadAfterCrash(window);
    return window;
  }

  /** To the pages of all windows. */
  send<Channel extends EventChannel>(channel: Channel, ...args: Events[Channel]): void {
    for (const { page } of this.#shell.windows) this.#bridge.send(page, channel, ...args);
  }

  /** Brings back the oldest window, or opens one. */
  showWindow(): void {
    const [oldest] = this.#shell.windows;
    if (oldest) oldest.focus();
    else this.createWindow();
  }

  closeWindow(pageId: number): void {
    this.#windowOf(pageId)?.close();
  }

  /** The page agreed: closes its window without asking again. */
  forceCloseWindow(pageId: number): void {
    this.#windowOf(pageId)?.destroy();
  }

  #windowOf(pageId: number): ShellWindow | undefined {
    return this.#shell.windows.find(({ page }) => page.id === pageId);
  }

  #askPageToClose(window: ShellWindow): void {
    this.#forgetClose(window);
    this.#closeTimers.set(
      window,
      setTimeout(() => window.destroy(), CLOSE_FALLBACK_MS),
    );
    this.#bridge.send(window.page, IPC_CHANNELS.WINDOW_CLOSE_REQUESTED);
  }

  #forgetClose(window: ShellWindow): void {
    clearTimeout(this.#closeTimers.get(window));
    this.#closeTimers.delete(window);
  }
}

/** A page that crashes again at once stays down: the browser shows that, with a button to try again. */
function reloadAfterCrash(window: ShellWindow): void {
  let lastCrash = Number.NEGATIVE_INFINITY;
  window.on('crashed', () => {
    if (performance.now() - lastCrash > CRASH_LOOP_MS) window.page.reload();
    lastCrash = performance.now();
  });
}

/** Web and mail addresses go to the user's own programs, all others nowhere. */
function openOutside(url: string): void {
  openUrl(url).catch((error: unknown) => console.error('A link was not opened:', error));
}
