import type { Browser } from '../browser/browser.ts';
import { Emitter } from '../emitter.ts';
import type { Bounds, FileChoice, WindowOptions, WindowState } from '../types.ts';
import { BrowserWindow, type BrowserWindowOptions } from './browser-window.ts';
import type { Focus } from './focus.ts';
import { LinkEnd, type Received } from './link-end.ts';
import { Placement } from './placement.ts';
import { ShellPage } from './shell-page.ts';

interface WindowEvents {
  /**
   * A person, the page or the application wants to close the window. The window closes unless a listener calls
   * `cancel`.
   */
  'close-asked': [close: { cancel(): void }];
  /** The window's first page has become visible. */
  painted: [];
  closed: [];
  /** The window has gained or lost the focus. Also emitted when a page has loaded. */
  focus: [hasFocus: boolean];
  /** The page's process has ended. `page.reload` loads the page again. */
  crashed: [];
  'load-failed': [reason: string];
  /** The page tried to open an address outside the application, which was prevented. */
  leaving: [url: string];
  /** The page tried to open a window, which was prevented. */
  'new-window': [url: string];
}

interface WindowSurroundings {
  focus: Focus<ShellWindow>;
  /** The address below which the pages are, such as `http://app.localhost/`. */
  pageBase: string;
  receive(window: ShellWindow, message: Received, values: unknown[]): unknown;
}

/** A window of the application. The object stays the same when the browser ends and a new browser shows the window. */
export class ShellWindow extends Emitter<WindowEvents> {
  readonly page: ShellPage;
  readonly #placement: Placement;
  readonly #focus: Focus<ShellWindow>;
  #isClosed = false;
  #hasPainted = false;
  /**
   * The window in the running browser. Null until the browser has opened the window, and again after the browser has
   * ended.
   */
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

  /** The place that the window has when it is neither minimised nor maximised. */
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

  /** Gives the window the focus. Restores a minimised window first. */
  focus(): void {
    const { state, stateBeforeMinimizing } = this.#placement;
    const change = { focused: true, ...(state === 'minimized' && { state: stateBeforeMinimizing }) };
    this.#ask(async (window) => {
      const report = await window.change(change);
      this.#placement.note(report);
      // In a headless browser, a page does not notice that its window gets the focus. So the browser's report is used
      // too.
      if (report.focused) this.#focus.set(this, true);
    });
  }

  minimize(): void {
    this.#placement.change({ state: 'minimized' });
  }

  toggleMaximize(): void {
    this.#placement.change({ state: this.state === 'maximized' ? 'normal' : 'maximized' });
  }

  /** Asks the `close-asked` listeners before closing, unless the page has crashed or failed to load. */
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

  /** Only for `Shell.chooseFiles`, which brings the window to the front first. */
  async chooseFiles(choice: FileChoice): Promise<string[]> {
    // The call fails if the page goes away while the dialog is open. No file was chosen then.
    return (await this.#inBrowser?.chooseFiles(choice).catch(() => [])) ?? [];
  }

  /** The shell calls this to open the window in a new run of the browser. */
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
    this.#placement.change({}); // changes nothing, but makes the browser report the window's current place
    for (const act of this.#waiting.splice(0)) this.#ask(act);
    // `identified` rejects if the helper extension cannot find the window.
    await Promise.race([window.closed, window.identified]);
  }

  /** The shell calls this when the browser has ended. The next browser will show the window in the same place and state. */
  loseBrowser(): void {
    const { state } = this;
    this.#inBrowser = null;
    this.#placement.stop();
    this.page.restore();
    if (state !== 'normal') this.#placement.change({ state });
  }

  /** The shell and the browser's window call this when the window has closed. Emits `closed` once. */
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
    // An action fails if the window closes meanwhile. The failure is ignored, because the action is not needed any more.
    else (async () => act(window))().catch(() => {});
  }
}
