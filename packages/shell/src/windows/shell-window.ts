import type { Browser } from '../browser/browser.ts';
import { Emitter } from '../emitter.ts';
import type { Bounds, FileChoice, WindowOptions, WindowState } from '../types.ts';
import { BrowserWindow, type BrowserWindowOptions } from './browser-window.ts';
import type { Focus } from './focus.ts';
import { LinkEnd, type Received } from './link-end.ts';
import { Placement } from './placement.ts';
import { ShellPage } from './shell-page.ts';

interface WindowEvents {
  /** A person, the page or the application wants to close the window. It closes unless a listener cancels. */
  'close-asked': [close: { cancel(): void }];
  /** The first page has painted something. */
  painted: [];
  closed: [];
  /** At each change, and when a page has loaded. */
  focus: [hasFocus: boolean];
  /** The page's process ended: `page.reload` brings it back. */
  crashed: [];
  'load-failed': [reason: string];
  /** The page wanted to go to an address outside the application. It stays. */
  leaving: [url: string];
  /** The page wanted a new window. It gets none. */
  'new-window': [url: string];
}

export interface WindowSurroundings {
  focus: Focus<ShellWindow>;
  /** Addresses of pages are relative to it. */
  pageBase: string;
  receive(window: ShellWindow, message: Received, values: unknown[]): unknown;
}

/** A window of the application. The object stays the same when the browser dies and a new browser shows the window. */
export class ShellWindow extends Emitter<WindowEvents> {
  readonly page: ShellPage;
  readonly #placement: Placement;
  readonly #focus: Focus<ShellWindow>;
  #isClosed = false;
  #hasPainted = false;
  /** Null until the browser has the window, and again when the browser has died. */
  #inBrowser: BrowserWindow | null = null;
  #waiting: ((window: BrowserWindow) => unknown)[] = [];

  constructor(id: number, options: WindowOptions, { focus, pageBase, receive }: WindowSurroundings) {
    super();
    const ask = (act: (window: BrowserWindow) => unknown) => this.#ask(act);
    const link = new LinkEnd((message, values) => receive(this, message, values));
    this.#focus = focus;
    this.#placement = new Placement(options, ask);
    this.page = new ShellPage(id, link, pageBase, ask);
    this.page.load(options.page, options.query);
  }

  get bounds(): Bounds {
    return this.#placement.bounds;
  }

  /** Where it is when it is neither minimised nor maximised. */
  get normalBounds(): Bounds {
    return { ...this.bounds, ...this.#placement.normalBounds };
  }

  get state(): WindowState {
    return this.#placement.state;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  get hasFocus(): boolean {
    return this.#focus.holder === this;
  }

  /** Also brings it back when it is minimised. */
  focus(): void {
    const { state, stateBeforeMinimizing } = this.#placement;
    const change = { focused: true, ...(state === 'minimized' && { state: stateBeforeMinimizing }) };
    this.#ask(async (window) => {
      const report = await window.change(change);
      this.#placement.note(report);
      if (report.focused) this.#focus.set(this, true); // a headless browser does not tell the page
    });
  }

  minimize(): void {
    this.#placement.change({ state: 'minimized' });
  }

  toggleMaximize(): void {
    this.#placement.change({ state: this.state === 'maximized' ? 'normal' : 'maximized' });
  }

  /** Asks first, unless the page has crashed or failed to load. */
  close(): void {
    if (!this.page.isReachable || this.#mayClose()) this.destroy();
  }

  /** Closes the window without asking, after its page has saved. */
  destroy(): void {
    void this.page.link.settle().then(() => {
      if (this.#inBrowser) this.#inBrowser.close();
      else this.end();
    });
  }

  /** For the shell. */
  async chooseFiles(choice: FileChoice): Promise<string[]> {
    // The page can go away while the dialog is open.
    return (await this.#inBrowser?.chooseFiles(choice).catch(() => [])) ?? [];
  }

  /** For the shell: opens the window in this run of the browser. */
  async appear(browser: Browser, options: Omit<BrowserWindowOptions, 'bounds' | 'mayClose'>): Promise<void> {
    const window = await BrowserWindow.open(browser, {
      ...options,
      bounds: this.#placement.normalBounds,
      mayClose: () => this.#mayClose(),
    });
    if (this.#isClosed) return window.close();
    window.on('report', (report) => this.#placement.note(report));
    window.on('arrived', (url) => this.page.arrive(url));
    window.on('painted', () => {
      if (!this.#hasPainted) this.emit('painted');
      this.#hasPainted = true;
    });
    window.on('load-failed', (reason) => {
      this.page.depart();
      this.emit('load-failed', reason);
    });
    window.on('crashed', () => {
      this.page.depart();
      this.emit('crashed');
    });
    window.on('leaving', (url) => this.emit('leaving', url));
    void window.closed.then(() => this.end());

    this.#inBrowser = window;
    this.#placement.change({}); // to learn where it is
    for (const act of this.#waiting.splice(0)) this.#ask(act);
    await Promise.race([window.closed, window.isKnown]); // fails if the helper extension cannot find the window
  }

  /** For the shell: the browser is gone. The next browser will show the window as it was. */
  loseBrowser(): void {
    const { state } = this;
    this.#inBrowser = null;
    this.#placement.stop();
    this.page.restore();
    if (state !== 'normal') this.#placement.change({ state });
  }

  /** For the shell: the window is closed. */
  end(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#placement.stop();
    this.page.depart();
    this.#focus.set(this, false);
    this.emit('closed');
  }

  #mayClose(): boolean {
    let isCancelled = false;
    this.emit('close-asked', { cancel: () => (isCancelled = true) });
    return !isCancelled;
  }

  #ask(act: (window: BrowserWindow) => unknown): void {
    const window = this.#inBrowser;
    if (!window) this.#waiting.push(act);
    // An action fails if the window closes meanwhile. It is not needed then.
    else (async () => act(window))().catch(() => {});
  }
}
