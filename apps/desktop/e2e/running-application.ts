import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';
import { debuggingAddress, debuggingFile } from '@zorva-agent/shell/debugging-address';
import { type Browser, chromium, type Page } from 'playwright-core';
import { builtFolder } from './built-folder.ts';
import { PATIENCE_MS } from './patience.ts';

const program = join(builtFolder, 'main.js');

/** Uncaught errors of all pages. A test that expects errors removes them from this list. */
export const pageErrors: Error[] = [];

export interface StartOptions {
  /** The program that starts an installed release. By default, the build in this checkout is started. */
  launcher?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** Connects the driver only after this time, because the driver would slow down a start that is being measured. */
  undisturbedMs?: number;
}

/** The built application, started headless with its own home folder and controlled from outside. */
export class RunningApplication {
  readonly home: string;
  readonly process: ChildProcess;
  #browser: Browser;

  static async start(home = emptyHome(), options: StartOptions = {}): Promise<RunningApplication> {
    // Removes the file with the address of the previous browser. If the application was killed, that browser may still
    // be running for a moment, and the driver must not connect to it.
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

  /** Returns the application's pages. Excludes a window that has just opened and is still blank. */
  pages(): Page[] {
    return this.#browser
      .contexts()
      .flatMap((context) => context.pages().filter((page) => page.url().includes('.html')));
  }

  async waitForPages(count: number): Promise<Page[]> {
    const deadline = Date.now() + PATIENCE_MS;
    while (this.pages().length !== count) {
      if (Date.now() > deadline) throw new Error(`Waited for ${count} pages, there are ${this.pages().length}`);
      await sleep(20);
    }
    // Adds a listener, because without one the driver would answer the browser's dialogs before the application can.
    for (const page of this.pages()) page.on('dialog', () => {});
    return this.pages();
  }

  /** Returns the page of the only open window. */
  async onlyPage(): Promise<Page> {
    const [page] = await this.waitForPages(1);
    if (!page) throw new Error('There is no page');
    return page;
  }

  /** Returns the page of the window that `open` opens. */
  async newPage(open: () => unknown): Promise<Page> {
    const before = this.pages();
    await open();
    const page = (await this.waitForPages(before.length + 1)).find((page) => !before.includes(page));
    if (!page) throw new Error('There is no new page');
    return page;
  }

  /** Connects the driver again, because it ignores a page that has crashed once. */
  async lookAgain(): Promise<void> {
    this.#browser = await connect(this.home);
  }

  /** Starts the application a second time while this one is running. Returns the exit code of the second process. */
  async startAgain(...args: string[]): Promise<number | null> {
    const [exitCode] = await once(startProcess(this.home, { args }), 'exit');
    return exitCode;
  }

  /**
   * Ends the application, by default with the signal that the system sends at log-out. Keeps the home folder for
   * another start.
   */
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

/** Loads the page again with this route. */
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
    stdio: ['ignore', 'ignore', 'inherit'], // Shows only errors and warnings; the whole log is in the home folder.
    env: {
      ...process.env,
      HOME: home,
      TOLVAN_CONFIG_DIR: configDir(home),
      TOLVAN_HEADLESS: '1',
      TOLVAN_DEBUGGING_PORT: '1',
      DBUS_SESSION_BUS_ADDRESS: 'disabled:', // Prevents a tray icon on the desktop of the person who runs the tests.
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
      await sleep(50); // The browser has not written its address yet.
    }
  }
}
