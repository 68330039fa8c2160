import type { Browser, OpenedWindow } from '../browser/browser.ts';
import type { DevToolsSession } from '../browser/devtools-pipe.ts';
import type { Events } from '../browser/devtools-protocol.ts';
import type { WindowChange, WindowReport } from '../browser/helper-extension.ts';
import { Emitter } from '../emitter.ts';
import type { Bounds, EditCommand, FileChoice, SchemeHandler, Size } from '../types.ts';

export interface BrowserWindowOptions {
  bounds: Partial<Bounds> & Size;
  /**
   * The address of the empty page that the window shows at first. It differs for each window, so that the shell can
   * recognise the window in the browser.
   */
  blankPage: string;
  /** The origin of the application's own pages. */
  pageOrigin: string;
  /** A script that runs in each page before the page's own scripts. */
  script: string;
  schemes: Record<string, SchemeHandler>;
  /** Called when a person or the page wants to close the window. Returns whether the window may close. */
  mayClose(): boolean;
}

interface WindowEvents {
  /** The window's place, size or state has changed. */
  report: [report: WindowReport];
  /** The window shows a new page, or the page has changed its address. */
  arrived: [url: string];
  painted: [];
  'load-failed': [reason: string];
  crashed: [];
  /** The page tried to open an address outside the application, which was prevented. */
  leaving: [url: string];
}

/**
 * Calls `act` with the browser's window. If the browser has not opened the window yet, `act` is called as soon as it
 * has.
 */
export type AskWindow = (act: (window: BrowserWindow) => unknown) => void;

/** A window and its page in the browser. After a restart of the browser, the window gets another `BrowserWindow`. */
export class BrowserWindow extends Emitter<WindowEvents> {
  readonly #browser: Browser;
  readonly #options: BrowserWindowOptions;
  readonly #opened: OpenedWindow;
  readonly #session: DevToolsSession;
  /**
   * Whether the browser is about to load another page. The browser sends the same question, `beforeunload`, before it
   * closes the window and before it loads another page. Only a page load is announced before the question, so this
   * field tells the two cases apart.
   */
  #navigation: 'none' | 'announced' | 'allowed' = 'none';
  #isClosing = false;
  #hasPage = false;
  #isNewPage = false;
  /** Identifies a new page until its scripts have run. If the loading stops before that, the page counts as failed. */
  #startingPage: string | undefined;
  #lastLoad: Promise<unknown> | undefined;
  #loadError = '';
  #zoom = 1;
  #devTools: Promise<string | null> = Promise.resolve(null);

  static async open(browser: Browser, options: BrowserWindowOptions): Promise<BrowserWindow> {
    const window = new BrowserWindow(browser, options, await browser.openWindow(options.blankPage, options.bounds));
    await window.#start();
    return window;
  }

  private constructor(browser: Browser, options: BrowserWindowOptions, opened: OpenedWindow) {
    super();
    this.#browser = browser;
    this.#options = options;
    this.#opened = opened;
    this.#session = opened.session;
  }

  get closed(): Promise<void> {
    return this.#session.closed;
  }

  /** Resolves when the browser's id for the window is known. The commands for moving and resizing need this id. */
  get identified(): Promise<unknown> {
    return this.#opened.report;
  }

  load(url: string): void {
    const load = this.#session.send('Page.navigate', { url });
    this.#lastLoad = load;
    load.then(
      ({ errorText = '' }) => {
        this.#loadError = errorText;
        // Escape stops a page that is still loading. The browser then shows an empty window without an error, so this
        // code reports the failure.
        if (errorText === 'net::ERR_ABORTED' && this.#lastLoad === load) this.emit('load-failed', errorText);
      },
      () => {}, // the window has closed meanwhile
    );
  }

  reload(): void {
    this.#session.tell('Page.reload');
  }

  async change(change: WindowChange): Promise<WindowReport> {
    const { id } = await this.#opened.report;
    return this.#browser.helper.call('windows.update', id, change);
  }

  async look(): Promise<WindowReport> {
    const { id } = await this.#opened.report;
    return this.#browser.helper.call('windows.get', id);
  }

  async setZoom(factor: number): Promise<void> {
    this.#zoom = factor;
    const tab = await this.#findTab();
    if (!this.#hasPage || tab === undefined) return;
    await this.#browser.helper.call('tabs.setZoomSettings', tab, { scope: 'per-tab' });
    await this.#browser.helper.call('tabs.setZoom', tab, factor);
  }

  /** Asks the browser, because a person can also zoom with the mouse wheel. */
  async getZoom(): Promise<number> {
    const tab = await this.#findTab();
    return this.#hasPage && tab !== undefined ? this.#browser.helper.call('tabs.getZoom', tab) : this.#zoom;
  }

  async #findTab(): Promise<number | undefined> {
    return (await this.#opened.report).tabs?.[0]?.id;
  }

  /** Runs an editing command, such as copy, on the element that has the focus. */
  edit(command: EditCommand): void {
    this.#session.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', commands: [command] });
  }

  /**
   * Opens or closes the developer tools. Each call waits for the previous one, because a person can press the key again
   * while the tools are opening.
   */
  toggleDevTools(): Promise<unknown> {
    return (this.#devTools = this.#devTools.then((open) => this.#toggleDevTools(open)));
  }

  async #toggleDevTools(open: string | null): Promise<string | null> {
    const { session } = this.#browser;
    if (open !== null) {
      const closing = session.send('Target.closeTarget', { targetId: open });
      const hasClosed = await closing.then(
        () => true,
        () => false, // the person has closed the tools, so this call opens them
      );
      if (hasClosed) return null;
    }
    return (await session.send('Target.openDevTools', { targetId: this.#opened.targetId })).targetId;
  }

  /** Lets the person choose files in the browser's own dialog. Returns an empty list if the person cancels. */
  async chooseFiles({ many = false, extensions = [] }: FileChoice): Promise<string[]> {
    const input = { type: 'file', hidden: true, multiple: many, accept: extensions.map((name) => `.${name}`).join() };
    const { result: list } = await this.#session.send('Runtime.evaluate', {
      expression: `new Promise((resolve) => {
        const input = Object.assign(document.createElement('input'), ${JSON.stringify(input)});
        const end = () => {
          input.remove();
          resolve([...input.files]);
        };
        input.onchange = end;
        input.oncancel = end;
        document.documentElement.append(input);
        input.click();
      })`,
      awaitPromise: true,
      userGesture: true,
    });
    if (list.objectId === undefined) return [];
    const { result: entries } = await this.#session.send('Runtime.getProperties', {
      objectId: list.objectId,
      ownProperties: true,
    });
    const files = entries.flatMap(({ value }) => (value?.className === 'File' && value.objectId) || []);
    const infos = files.map((objectId) => this.#session.send('DOM.getFileInfo', { objectId }));
    return (await Promise.all(infos)).map(({ path }) => path);
  }

  /** Closes the window without asking whether it may close. */
  close(): void {
    this.#isClosing = true;
    this.#browser.session.tell('Target.closeTarget', { targetId: this.#opened.targetId });
  }

  async #start(): Promise<void> {
    const session = this.#session;
    // Returns false for events of a frame inside the page.
    const isOurs = ({ frameId }: { frameId: string }) => frameId === this.#opened.targetId;

    session.on('Page.frameRequestedNavigation', (event) => {
      if (isOurs(event)) this.#navigation = 'announced';
    });
    session.on('Page.frameStartedNavigating', (event) => {
      if (isOurs(event) && this.#navigation === 'none') this.#navigation = 'announced';
    });
    session.on('Page.frameStoppedLoading', (event) => {
      if (!isOurs(event)) return;
      this.#navigation = 'none'; // loading has ended, or the navigation was cancelled
      // Prevents the Back key or mouse button from leaving the new page.
      if (this.#isNewPage) session.tell('Page.resetNavigationHistory');
      this.#isNewPage = false;
      if (this.#startingPage !== undefined) this.emit('load-failed', 'It was stopped before its scripts ran');
      this.#startingPage = undefined;
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      const accept = type === 'beforeunload' && this.#mayEndPage();
      session.tell('Page.handleJavaScriptDialog', { accept });
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId === undefined && frame.url !== this.#options.blankPage) this.#onNewPage(frame);
    });
    session.on('Page.navigatedWithinDocument', (event) => {
      if (isOurs(event)) this.emit('arrived', event.url);
    });
    const hasBlankPage = new Promise<void>((resolve) => {
      session.on('Page.lifecycleEvent', ({ name }) => name === 'load' && resolve());
      session.on('Page.frameStoppedLoading', () => resolve()); // the person may stop the page with Escape
    });
    session.on('Page.lifecycleEvent', (event) => {
      if (event.name === 'DOMContentLoaded' && event.loaderId === this.#startingPage) this.#startingPage = undefined;
      if (isOurs(event) && event.name === 'firstPaint' && this.#hasPage) this.emit('painted');
    });
    session.on('Inspector.targetCrashed', () => this.emit('crashed'));
    session.on('Fetch.requestPaused', (event) => this.#onRequest(event));
    const unsubscribe = this.#browser.helper.on('window', async (report) => {
      if (report.id === (await this.#opened.report).id) this.emit('report', report);
    });
    void session.closed.then(unsubscribe);

    const schemes = Object.keys(this.#options.schemes).map((name) => ({ urlPattern: `${name}:*` }));
    const isReady = Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Inspector.enable'),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#options.script }),
      session.send('Fetch.enable', { patterns: [...schemes, { urlPattern: '*', resourceType: 'Document' }] }),
      this.#browser.readyForPages,
      // The application's page is loaded only after this, because the window takes its title, icon and colour from the
      // blank page. Otherwise it would be white at first, with an address as its title.
      hasBlankPage,
    ]);
    await Promise.race([isReady, session.closed]); // the person may have closed the window already
  }

  #mayEndPage(): boolean {
    if (this.#isClosing) return true;
    if (this.#navigation === 'announced') {
      this.#navigation = 'allowed';
      return true;
    }
    this.#isClosing = this.#options.mayClose();
    return this.#isClosing;
  }

  #onNewPage(frame: Events['Page.frameNavigated']['frame']): void {
    this.#isNewPage = true;
    this.#hasPage = frame.unreachableUrl === undefined;
    if (!this.#hasPage) return this.emit('load-failed', this.#loadError || 'The page could not be loaded');
    this.#startingPage = frame.loaderId;
    // The browser asks "Leave this page?" only if the person has clicked or typed in the page. The evaluated expression
    // counts as a click, so that the browser always asks.
    this.#session.tell('Runtime.evaluate', { expression: '0', userGesture: true });
    // The browser shows a new page without zoom, so the zoom is set again. This fails only if the page is gone.
    if (this.#zoom !== 1) this.setZoom(this.#zoom).catch(() => {});
    this.emit('arrived', frame.url + (frame.urlFragment ?? ''));
  }

  #onRequest({ requestId, frameId, request: { url } }: Events['Fetch.requestPaused']): void {
    const { protocol, origin } = new URL(url);
    const { schemes, blankPage, pageOrigin } = this.#options;
    const serve = schemes[protocol.slice(0, -1)];
    if (serve) {
      void this.#serve(requestId, url, serve);
    } else if (frameId === this.#opened.targetId && origin !== pageOrigin && url !== blankPage) {
      this.#session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      this.emit('leaving', url);
    } else this.#session.tell('Fetch.continueRequest', { requestId });
  }

  async #serve(requestId: string, url: string, serve: SchemeHandler): Promise<void> {
    try {
      const { status, headers = {}, body } = await serve(url);
      await this.#session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
        body: Buffer.from(body ?? []).toString('base64'),
      });
    } catch {
      // The handler failed, the body is too large, or the page is gone. The page's request then fails too.
      this.#session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }
}
