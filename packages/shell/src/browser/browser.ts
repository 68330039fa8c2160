import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Emitter } from '../emitter.ts';
import type { Bounds, Size } from '../types.ts';
import { startBrowserProcess, type BrowserProcess, type FirstWindow } from './browser-process.ts';
import { DevToolsSession } from './devtools-pipe.ts';
import type { TargetInfo } from './devtools-protocol.ts';
import { HelperExtension, writeHelperExtension, type Place, type WindowReport } from './helper-extension.ts';
import { placeBeside } from './place-beside.ts';

const helperStartLimit = 90_000;

interface BrowserOptions {
  program: string;
  /** Folder of the browser's profile and of the helper extension. */
  dataDir: string;
  id: string;
  name: string;
  icon?: string;
  isHeadless: boolean;
  hasDebuggingPort: boolean;
  firstWindow?: FirstWindow;
  /** The origin of the application's pages. They come from the page server or from a development server. */
  pageOrigin: string;
  /**
   * The page server: its origin in the browser, its port on this machine, and the cookie that proves that a request
   * comes from this browser.
   */
  server: { origin: string; port: number; cookie: { name: string; value: string } };
}

export interface OpenedWindow extends AttachedPage {
  /** The window's id and place. For the first window, they are known only after the helper extension has loaded. */
  report: Promise<WindowReport>;
}

interface AttachedPage {
  targetId: string;
  session: DevToolsSession;
}

/** The browser from its start to its end. A restart creates another `Browser`. */
export class Browser extends Emitter<{ stray: [page: TargetInfo] }> {
  readonly helper: HelperExtension;
  /** Such as `Chrome/120.0.0.0`. */
  readonly version: string;
  /**
   * Resolves when the browser has the page server's cookie. Before that, the server refuses the browser's requests for
   * the application's pages.
   */
  readonly readyForPages: Promise<unknown>;
  readonly #process: BrowserProcess;
  /**
   * One entry for each `openWindow` call that waits for its window. The key is the address of the window's first page.
   * The function gives that page to the waiting call.
   */
  readonly #expected = new Map<string, (page: AttachedPage) => void>();
  /** The window that the browser opens by itself while it starts. */
  readonly #first?: { page: string; attached: Promise<AttachedPage> };

  constructor(process: BrowserProcess, version: string, options: BrowserOptions) {
    super();
    this.#process = process;
    this.version = version;
    this.session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
    this.helper = new HelperExtension(loadHelper(process, options), failToStart(process));
    this.readyForPages = this.#introduce(options);
    this.readyForPages.catch(() => {}); // prevents an unhandled rejection; each window handles the failure itself
    process.pipe.on('attached', (session, target) => this.#onAttached(session, target));
    const page = options.firstWindow?.page;
    if (page !== undefined) this.#first = { page, attached: this.#expect(page) };
  }

  /** The session for commands to the browser itself, not to one of its pages. */
  get session(): DevToolsSession {
    return this.#process.pipe.browser;
  }

  get ended(): Promise<{ reason: string }> {
    return this.#process.ended;
  }

  /** Whether the browser has ended. `ended` resolves a little later, with the reason. */
  get isGone(): boolean {
    return this.#process.pipe.isClosed;
  }

  end(): Promise<void> {
    return this.#process.end();
  }

  /**
   * Opens a window without tabs and address bar, by default beside the window in front. `firstPage` must be an address
   * that no other call uses.
   */
  async openWindow(firstPage: string, bounds: Partial<Bounds> & Size): Promise<OpenedWindow> {
    if (this.#first?.page === firstPage) {
      const report = this.#placeOnlyWindow(firstPage, bounds);
      report.catch(() => {}); // prevents an unhandled rejection; callers that await the report handle the failure
      return { report, ...(await this.#first.attached) };
    }
    const { x, y, width, height } = bounds;
    const attached = this.#expect(firstPage);
    const size = { width: Math.round(width), height: Math.round(height) };
    const create = (place: Partial<Place>) =>
      this.helper.call('windows.create', { type: 'popup', url: firstPage, focused: true, ...size, ...place });
    const place =
      x === undefined || y === undefined
        ? this.#findNewPlace(size)
        : Promise.resolve({ left: Math.round(x), top: Math.round(y) });
    // The browser refuses a place where most of the window would be off the screen. It then chooses one itself.
    const report = place.then(create).catch(() => create({}));
    await report;
    return { report, ...(await attached) };
  }

  async #findNewPlace(size: Size): Promise<Place> {
    const [front, displays] = await Promise.all([
      this.helper.call('windows.getLastFocused'),
      this.helper.call('system.display.getInfo'),
    ]);
    return placeBeside(
      front,
      size,
      displays.map(({ workArea }) => workArea),
    );
  }

  #introduce({ server, pageOrigin }: BrowserOptions): Promise<unknown> {
    // Gives the cookie an expiry date. Without one, the browser would delete the cookie when the last window closes.
    const cookie = { ...server.cookie, url: server.origin, httpOnly: true, expires: Date.now() / 1000 + 400 * 86_400 };
    const permissions = ['clipboardReadWrite', 'clipboardSanitizedWrite'];
    return Promise.all([
      this.session.send('Storage.setCookies', { cookies: [{ ...cookie, sameSite: 'Strict' }] }),
      this.session.send('Browser.grantPermissions', { origin: pageOrigin, permissions }),
    ]);
  }

  #expect(firstPage: string): Promise<AttachedPage> {
    return new Promise((resolve) => this.#expected.set(firstPage, resolve));
  }

  /**
   * Moves the first window to its place. Usually the window is there already, because the browser has read the place
   * from its settings.
   */
  async #placeOnlyWindow(firstPage: string, { x, y, width, height }: Partial<Bounds> & Size): Promise<WindowReport> {
    const [window] = await this.helper.call('windows.getAll', { populate: true });
    if (!window) {
      // The person has closed the window before the browser reported its page. `openWindow` still waits for that page,
      // so it receives a session that is already closed.
      const session = new DevToolsSession(() => {});
      session.close();
      this.#expected.get(firstPage)?.({ session, targetId: '' });
      throw new Error('The first window has closed');
    }
    if (window.state !== 'normal' || x === undefined || y === undefined) return window;
    const place = { left: Math.round(x), top: Math.round(y), width: Math.round(width), height: Math.round(height) };
    await this.helper
      .call('windows.update', window.id, place)
      // The browser refuses a place where most of the window would be off the screen, for example after a display was
      // unplugged.
      .catch(() => this.helper.call('windows.update', window.id, { ...place, left: 0, top: 0 }));
    return window;
  }

  #onAttached(session: DevToolsSession, target: TargetInfo): void {
    const expected = this.#expected.get(target.url);
    this.#expected.delete(target.url);
    if (!expected && target.type === 'page' && !target.url.startsWith('devtools:')) {
      // Closes the new tab or window, because a page or the browser has opened it. Only the application may open windows.
      this.session.tell('Target.closeTarget', { targetId: target.targetId });
      this.emit('stray', target);
      return;
    }
    // The browser pauses each new page. This lets the page continue at once, because the window takes its title, icon
    // and colour from it.
    session.tell('Runtime.runIfWaitingForDebugger');
    expected?.({ session, targetId: target.targetId });
  }
}

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  const { server } = options;
  const { process, version } = await startBrowserProcess({
    program: options.program,
    profile: profileOf(options.dataDir),
    windowClass: options.id,
    route: `${new URL(server.origin).host}:80 127.0.0.1:${server.port}`,
    isHeadless: options.isHeadless,
    hasDebuggingPort: options.hasDebuggingPort,
    firstWindow: options.firstWindow,
  });
  return new Browser(process, version, options);
}

/** Returns the address at which an end-to-end test can connect to the browser of a shell with `debuggingPort`. */
export async function debuggingAddress(dataDir: string): Promise<string> {
  const [port, path] = (await readFile(debuggingFile(dataDir), 'utf8')).split('\n');
  return `ws://127.0.0.1:${port}${path}`;
}

/**
 * The file in which the browser writes its debugging address. A killed browser leaves this file behind, so the address
 * in it can be out of date.
 */
export function debuggingFile(dataDir: string): string {
  return join(profileOf(dataDir), 'DevToolsActivePort');
}

function profileOf(dataDir: string): string {
  return join(dataDir, 'browser');
}

/**
 * Rejects when the browser ends or when the helper extension does not answer in time. Calls to the extension race with
 * this promise, so that none of them waits forever.
 */
async function failToStart({ ended }: BrowserProcess): Promise<never> {
  const silence = { reason: 'Its helper extension does not answer.' };
  const { reason } = await Promise.race([ended, sleep(helperStartLimit, silence, { ref: false })]);
  throw new Error(`The browser did not start. ${reason}`);
}

async function loadHelper({ pipe }: BrowserProcess, options: BrowserOptions): Promise<DevToolsSession> {
  const path = join(options.dataDir, 'helper-extension');
  writeHelperExtension(path, options);
  const worker = new Promise<DevToolsSession>((resolve) => {
    const off = pipe.on('attached', (session, { type }) => {
      if (type !== 'service_worker') return;
      off();
      resolve(session);
    });
  });
  await pipe.browser.send('Extensions.loadUnpacked', { path });
  return worker;
}
