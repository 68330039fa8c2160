import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';
import { debuggingAddress, debuggingFile } from '@zorva-agent/shell/debugging-address';
import { PATIENCE_MS } from './patience.ts';

const program = join(process.cwd(), 'apps/desktop/dist/main.js');

/** What the pages have thrown and not caught. Whoever has looked at it empties it. */
export const pageErrors: Error[] = [];

export interface StartOptions {
  /** A release's launcher, in place of the checkout's build. */
  launcher?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** The driver joins only after this time: it would slow a start that is being timed. */
  undisturbedMs?: number;
}

/** The built application itself, started headless with a home folder of its own, and driven from outside. */
export class RunningApplication {
  readonly home: string;
  readonly process: ChildProcess;
  #browser: Browser;

  static async start(home = emptyHome(), options: StartOptions = {}): Promise<RunningApplication> {
    // Of a killed application, whose browser may still be there for a moment.
    rmSync(debuggingFile(shellFolder(home)), { force: true });
    const application = startProcess(home, options);
    const ended = once(application, 'exit').then(() => {
      throw new Error('The application ended before its window opened');
    });
    try {
      const connected = sleep(options.undisturbedMs ?? 0).then(() => connect(home));
      return new RunningApplication(home, application, await Promise.race([ended, connected]));
    } catch (error) {
      application.kill();
      throw error;
    }
  }

  private constructor(home: string, application: ChildProcess, browser: Browser) {
    this.home = home;
    this.process = application;
    this.#browser = browser;
  }

  /** The application's pages; the browser has none besides, but a window that has just opened is still blank. */
  pages(): Page[] {
    return this.#browser
      .contexts()
      .flatMap((context) => context.pages().filter((page) => page.url().includes('.html')));
  }

  /** The pages, once there are so many. */
  async waitForPages(count: number): Promise<Page[]> {
    const deadline = Date.now() + PATIENCE_MS;
    while (this.pages().length !== count) {
      if (Date.now() > deadline) throw new Error(`Waited for ${count} pages, there are ${this.pages().length}`);
      await sleep(20);
    }
    // Otherwise the driver would answer the browser's questions before the application does.
    for (const page of this.pages()) page.on('dialog', () => {});
    return this.pages();
  }

  /** The page of the one window that is open. */
  async onlyPage(): Promise<Page> {
    const [page] = await this.waitForPages(1);
    if (!page) throw new Error('There is no page');
    return page;
  }

  /** The page of the window that `open` causes. */
  async newPage(open: () => unknown): Promise<Page> {
    const before = this.pages();
    await open();
    const page = (await this.waitForPages(before.length + 1)).find((page) => !before.includes(page));
    if (!page) throw new Error('There is no new page');
    return page;
  }

  /** The driver takes a crashed page for lost: this lets it see the pages anew. */
  async lookAgain(): Promise<void> {
    this.#browser = await connect(this.home);
  }

  /** Starts the application a second time, beside this one; answers its exit code. */
  async startAgain(...args: string[]): Promise<number | null> {
    const [exitCode] = await once(startProcess(this.home, { args }), 'exit');
    return exitCode;
  }

  /** Ends the application as the system does at log-out. The home folder stays, for another start. */
  async quit(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    if (this.process.exitCode !== null || this.process.signalCode !== null) return;
    this.process.kill(signal);
    await once(this.process, 'exit');
  }

  /** Ends the application and removes its home folder. */
  async stop(): Promise<void> {
    await this.quit();
    await removeTestFolder(this.home);
  }
}

/** Loads the page anew, on this route. */
export async function openRoute(page: Page, route: string): Promise<void> {
  const address = new URL(page.url());
  address.searchParams.set('route', route);
  await page.goto(address.href);
}

export function emptyHome(): string {
  return realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-')));
}

function startProcess(home: string, { launcher, args = [], env }: StartOptions): ChildProcess {
  return spawn(launcher ?? process.execPath, launcher ? args : [program, ...args], {
    stdio: ['ignore', 'ignore', 'inherit'], // warnings and errors; the whole log is in the home folder
    env: {
      ...process.env,
      HOME: home,
      TOLVAN_CONFIG_DIR: configDir(home),
      TOLVAN_HEADLESS: '1',
      TOLVAN_DEBUGGING_PORT: '1',
      DBUS_SESSION_BUS_ADDRESS: 'disabled:', // no tray icon on the desktop of whoever runs the tests
      ...env,
    },
  });
}

export const configDir = (home: string) => join(home, '.tolvan-rudozivori');
const shellFolder = (home: string) => join(configDir(home), 'shell');

async function connect(home: string): Promise<Browser> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    try {
      const browser = await chromium.connectOverCDP(await debuggingAddress(shellFolder(home)));
      for (const context of browser.contexts()) {
        context.setDefaultTimeout(PATIENCE_MS);
        context.on('weberror', (thrown) => pageErrors.push(thrown.error()));
      }
      return browser;
    } catch (error) {
      if (Date.now() > deadline) throw error;
      await sleep(50); // the browser has not said yet where it listens
    }
  }
}
