import type { Browser, OpenedWindow } from '../browser/browser.ts';
import type { DevToolsSession } from '../browser/devtools-pipe.ts';
import type { Events } from '../browser/devtools-protocol.ts';
import type { WindowChange, WindowReport } from '../browser/helper-extension.ts';
import { Emitter } from '../emitter.ts';
import type { Bounds, EditCommand, FileChoice, SchemeHandler, Size } from '../types.ts';

export interface BrowserWindowOptions {
  bounds: Partial<Bounds> & Size;
  /** An empty page, light or dark. Its address differs for each window. */
  blankPage: string;
  /** Where all other pages come from. */
  pageOrigin: string;
  /** Runs in each page before its own scripts. */
  script: string;
  schemes: Record<string, SchemeHandler>;
  /** Asked when a person or the page wants to close the window. */
  mayClose(): boolean;
}

interface WindowEvents {
  /** The window is being moved, resized, minimised and the like. */
  report: [report: WindowReport];
  /** There is a new page, or the page has changed its address. */
  arrived: [url: string];
  painted: [];
  'load-failed': [reason: string];
  crashed: [];
  /** The page tried to open an address outside the application. It stays. */
  leaving: [url: string];
}

/** Runs the action as soon as the browser has the window. */
export type AskWindow = (act: (window: BrowserWindow) => unknown) => void;

/** A window and its page in one run of the browser. */
export class BrowserWindow extends Emitter<WindowEvents> {
  readonly #browser: Browser;
  readonly #options: BrowserWindowOptions;
  readonly #opened: OpenedWindow;
  readonly #session: DevToolsSession;
  /**
   * The browser asks a page for its consent before it closes the window, and also before it loads another page. Only in
   * the second case, it announces a navigation first.
   */
  #navigation: 'none' | 'announced' | 'allowed' = 'none';
  #isClosing = false;
  #hasPage = false;
  #isNewPage = false;
  /** The page whose scripts have not run yet. */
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

  /** Resolves when it can be moved, resized and the like. */
  get isKnown(): Promise<unknown> {
    return this.#opened.report;
  }

  load(url: string): void {
    const load = this.#session.send('Page.navigate', { url });
    this.#lastLoad = load;
    load.then(
      ({ errorText = '' }) => {
        this.#loadError = errorText;
        // Escape stops a page that is still loading. The browser then shows no error, and the window stays blank.
        if (errorText === 'net::ERR_ABORTED' && this.#lastLoad === load) this.emit('load-failed', errorText);
      },
      () => {}, // closed meanwhile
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

  /** Acts on the element that has the focus. */
  edit(command: EditCommand): void {
    this.#session.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Unidentified', commands: [command] });
  }

  /** Each call waits for the previous one, because a person can press the key again while the tools still open. */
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

  /** Opens the browser's own dialog. Returns an empty list if it was cancelled. */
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

  /** Closes the window without asking. */
  close(): void {
    this.#isClosing = true;
    this.#browser.session.tell('Target.closeTarget', { targetId: this.#opened.targetId });
  }

  async #start(): Promise<void> {
    const session = this.#session;
    const isOurs = ({ frameId }: { frameId: string }) => frameId === this.#opened.targetId; // not to a frame inside it

    session.on('Page.frameRequestedNavigation', (event) => {
      if (isOurs(event)) this.#navigation = 'announced';
    });
    session.on('Page.frameStartedNavigating', (event) => {
      if (isOurs(event) && this.#navigation === 'none') this.#navigation = 'announced';
    });
    session.on('Page.frameStoppedLoading', (event) => {
      if (!isOurs(event)) return;
      this.#navigation = 'none'; // also if the navigation was cancelled
      if (this.#isNewPage) session.tell('Page.resetNavigationHistory'); // so that no key or mouse button leads back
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
      this.#browser.isKnown,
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
    // The browser asks a page for its consent only if the person has clicked or typed in it. This counts as a click.
    this.#session.tell('Runtime.evaluate', { expression: '0', userGesture: true });
    // A new page starts without zoom. The call fails only if the page has gone meanwhile.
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
      // The handler failed, the body is too large or the page has gone: the page sees a failed request.
      this.#session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }
}
