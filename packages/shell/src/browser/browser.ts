import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Emitter } from '../emitter.ts';
import type { Bounds, Size } from '../types.ts';
import { startBrowserProcess, type BrowserProcess } from './browser-process.ts';
import type { DevToolsSession } from './devtools-pipe.ts';
import type { TargetInfo } from './devtools-protocol.ts';
import { HelperExtension, writeHelperExtension, type WindowReport } from './helper-extension.ts';

const helperStartLimit = 90_000;

export interface BrowserOptions {
  program: string;
  /** Folder of the browser's profile and of the helper extension. */
  dataDir: string;
  id: string;
  name: string;
  icon?: string;
  isHeadless: boolean;
  hasDebuggingPort: boolean;
  /** Where the pages come from. */
  pageOrigin: string;
  /** The page server as the browser sees it, its port on this machine, and the cookie by which it knows this browser. */
  server: { origin: string; port: number; cookie: { name: string; value: string } };
}

export interface OpenedWindow {
  report: WindowReport;
  targetId: string;
  /** Of the window's page, which has not begun to load: that is for who opened it. */
  session: DevToolsSession;
}

/** One run of the browser. */
export class Browser extends Emitter<{ stray: [page: TargetInfo] }> {
  readonly helper: HelperExtension;
  /** Such as `Chrome/120.0.0.0`. */
  readonly version: string;
  readonly #process: BrowserProcess;
  /** Windows that are being opened, by the address of their first page. */
  readonly #expected = new Map<string, (page: Omit<OpenedWindow, 'report'>) => void>();

  constructor(process: BrowserProcess, helper: HelperExtension, version: string) {
    super();
    this.#process = process;
    this.helper = helper;
    this.version = version;
    process.pipe.on('attached', (session, target) => this.#onAttached(session, target));
  }

  /** Speaks to the browser as a whole. */
  get session(): DevToolsSession {
    return this.#process.pipe.browser;
  }

  get ended(): Promise<{ reason: string }> {
    return this.#process.ended;
  }

  /** Some moments before `ended` says why. */
  get isGone(): boolean {
    return this.#process.pipe.isClosed;
  }

  end(): Promise<void> {
    return this.#process.end();
  }

  /** Opens a window without tabs and address bar. `firstPage` is an address that no other call uses. */
  async openWindow(firstPage: string, { x, y, width, height }: Partial<Bounds> & Size): Promise<OpenedWindow> {
    const attached = new Promise<Omit<OpenedWindow, 'report'>>((resolve) => this.#expected.set(firstPage, resolve));
    const size = { width: Math.round(width), height: Math.round(height) };
    const create = (place: { left?: number; top?: number }) =>
      this.helper.call('windows.create', { type: 'popup', url: firstPage, focused: true, ...size, ...place });
    const report =
      x === undefined || y === undefined
        ? await create({})
        : // Refused where most of the window would be off the screen: then the browser chooses the place.
          await create({ left: Math.round(x), top: Math.round(y) }).catch(() => create({}));
    return { report, ...(await attached) };
  }

  #onAttached(session: DevToolsSession, target: TargetInfo): void {
    const expected = this.#expected.get(target.url);
    this.#expected.delete(target.url);
    if (expected) expected({ session, targetId: target.targetId });
    else if (target.type !== 'page' || target.url.startsWith('devtools:')) {
      session.tell('Runtime.runIfWaitingForDebugger');
    } else {
      // Opened by a page or by the browser itself: there are no windows but the application's.
      this.session.tell('Target.closeTarget', { targetId: target.targetId });
      this.emit('stray', target);
    }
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
  });
  try {
    const session = process.pipe.browser;
    await session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
    // With a date: cookies without one are forgotten when the last window closes.
    const cookie = { ...server.cookie, url: server.origin, httpOnly: true, expires: Date.now() / 1000 + 400 * 86_400 };
    const permissions = ['clipboardReadWrite', 'clipboardSanitizedWrite'];
    const [helper] = await Promise.all([
      Promise.race([loadHelper(process, options), failToStart(process)]),
      session.send('Storage.setCookies', { cookies: [{ ...cookie, sameSite: 'Strict' }] }),
      session.send('Browser.grantPermissions', { origin: options.pageOrigin, permissions }),
    ]);
    return new Browser(process, helper, version);
  } catch (error) {
    await process.end();
    throw error;
  }
}

/** Where an end-to-end test can join in, when the shell's data are in `dataDir` and its `debuggingPort` is on. */
export async function debuggingAddress(dataDir: string): Promise<string> {
  const [port, path] = (await readFile(debuggingFile(dataDir), 'utf8')).split('\n');
  return `ws://127.0.0.1:${port}${path}`;
}

/** In it the browser says where it listens. One that was killed leaves it behind. */
export function debuggingFile(dataDir: string): string {
  return join(profileOf(dataDir), 'DevToolsActivePort');
}

function profileOf(dataDir: string): string {
  return join(dataDir, 'browser');
}

/** A start that never ends would leave an application that shows nothing and cannot be quit. */
async function failToStart({ ended }: BrowserProcess): Promise<never> {
  const silence = { reason: 'Its helper extension does not answer.' };
  const { reason } = await Promise.race([ended, sleep(helperStartLimit, silence, { ref: false })]);
  throw new Error(`The browser did not start. ${reason}`);
}

async function loadHelper({ pipe }: BrowserProcess, options: BrowserOptions): Promise<HelperExtension> {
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
  const helper = new HelperExtension(await worker);
  await helper.start();
  return helper;
}
