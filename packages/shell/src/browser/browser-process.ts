import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '@zorva-agent/core/utils';
import { atomicWriteFileSync, readJsonFileSync } from '@zorva-agent/shared/utils';
import type { Bounds } from '../types.ts';
import { DevToolsPipe } from './devtools-pipe.ts';

interface BrowserProcessOptions {
  program: string;
  /** Folder of the browser's own data. */
  profile: string;
  /** The class of the browser's windows, by which Linux desktops find the application's name and icon. */
  windowClass: string;
  /** With `app.localhost:80 127.0.0.1:4321`, the browser sends requests for the first address to the second one. */
  route: string;
  isHeadless: boolean;
  hasDebuggingPort: boolean;
  /**
   * A window that the browser opens while it starts, because opening one later takes longer. If absent, the browser
   * starts without a window.
   */
  firstWindow?: FirstWindow;
}

export interface FirstWindow {
  /** The address of the window's page. */
  page: string;
  bounds: Bounds;
}

/** Starts the browser. The returned `version` looks like `Chrome/120.0.0.0`. */
export async function startBrowserProcess(
  options: BrowserProcessOptions,
): Promise<{ process: BrowserProcess; version: string }> {
  const deadline = Date.now() + 10_000;
  for (;;) {
    prepareSettings(options.profile, options.firstWindow);
    const process = new BrowserProcess(options);
    const answer = await process.pipe.browser.send('Browser.getVersion').catch(() => null);
    if (answer) return { process, version: answer.product };
    const end = await process.ended;
    // A killed main process may leave its browser running for a moment, and that browser still uses the profile. So the
    // start is tried again.
    if (!end.wasProfileBusy || Date.now() > deadline) throw new Error(`The browser did not start. ${end.reason}`);
    await sleep(200);
  }
}

interface End {
  reason: string;
  wasProfileBusy: boolean;
}

export class BrowserProcess {
  readonly pipe: DevToolsPipe;
  readonly ended: Promise<End>;
  readonly #child: ChildProcess;

  constructor(options: BrowserProcessOptions) {
    this.#child = spawn(options.program, flags(options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // Starts the browser in its own process group. So Ctrl+C in a terminal reaches only the main process, which then
      // ends the browser.
      detached: process.platform !== 'win32',
    });
    const [, , errors, toBrowser, fromBrowser] = this.#child.stdio;
    if (!(toBrowser instanceof Writable && fromBrowser instanceof Readable)) throw new Error('The browser has no pipe');
    let errorText = '';
    errors?.on('data', (chunk: Buffer) => (errorText = (errorText + chunk.toString()).slice(-5000)));

    this.ended = new Promise((resolve) => {
      this.#child.on('error', (error) => resolve({ reason: error.message, wasProfileBusy: false }));
      this.#child.on('exit', async (status, signal) => {
        // Waits for the last lines of the browser's output, because they may arrive after its exit.
        await Promise.race([once(this.#child, 'close'), sleep(500, undefined, { ref: false })]);
        const lastLines = errorText.trim().split('\n').slice(-4).join('\n');
        resolve({
          reason: `It ended with ${signal ?? `status ${status}`}, and its last lines were:\n${lastLines}`,
          // The browser ends with status 21 if another browser uses the profile, and with status 0 if that other
          // browser has opened the window.
          wasProfileBusy: status === 21 || status === 0,
        });
      });
    });
    this.pipe = new DevToolsPipe(toBrowser, fromBrowser);
    // The browser may close the pipe and keep running. Without the pipe it cannot be controlled, so it is killed.
    this.pipe.on('closed', () => void this.#killAfter(2000));
  }

  async end(): Promise<void> {
    this.pipe.browser.tell('Browser.close');
    await this.#killAfter(3000);
    await this.ended;
  }

  async #killAfter(milliseconds: number): Promise<void> {
    await Promise.race([this.ended, sleep(milliseconds, undefined, { ref: false })]);
    const { pid, exitCode, signalCode } = this.#child;
    if (pid === undefined || exitCode !== null || signalCode !== null) return;
    if (process.platform === 'win32') this.#child.kill();
    // Kills the whole process group, because `#child` may be a script that started the browser.
    else process.kill(-pid, 'SIGKILL');
  }
}

/** The settings of a new profile. */
const FIRST_SETTINGS: Record<string, unknown> = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { has_seen_welcome_page: true },
  credentials_enable_service: false,
  // Without a toolbar, the list of downloads would appear as an empty box over the page.
  download_bubble: { partial_view_enabled: false },
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
};

/**
 * Writes `FIRST_SETTINGS` if the profile has no settings or damaged ones, because the browser's defaults would offer to
 * save passwords. Also stores the place of the first window there. The browser's flags for size and place cannot be
 * used, because they would apply to every later window too.
 */
function prepareSettings(profile: string, firstWindow?: FirstWindow): void {
  const file = join(profile, 'Default', 'Preferences');
  const stored = readSettings(file);
  if (stored && !firstWindow) return;
  const settings = stored ?? FIRST_SETTINGS;
  const browser = { ...(isRecord(settings.browser) && settings.browser), ...(firstWindow && placeOf(firstWindow)) };
  try {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    atomicWriteFileSync(file, JSON.stringify({ ...settings, browser }));
  } catch (error) {
    // If the profile already has settings, only the place of the first window could not be stored. That is no error,
    // because `openWindow` moves the window later.
    if (!stored) throw error;
  }
}

function readSettings(file: string): Record<string, unknown> | undefined {
  try {
    const settings: unknown = readJsonFileSync(file);
    return isRecord(settings) ? settings : undefined;
  } catch {
    return undefined; // the file is missing or damaged
  }
}

function placeOf({ page, bounds: { x, y, width, height } }: FirstWindow): object {
  const { host, pathname } = new URL(page);
  const place = { left: x, top: y, right: x + width, bottom: y + height, maximized: false };
  return { app_window_placement: { [`${host}_${pathname}`]: place } };
}

const DISABLED_FEATURES = [
  'CalculateNativeWinOcclusion',
  'MediaRouter',
  'OptimizationHints',
  'Translate',
  // With this feature, the browser would compile a page's module scripts again at every start instead of using its cache.
  'BackgroundResourceFetch',
];

function flags(options: BrowserProcessOptions): string[] {
  return [
    `--user-data-dir=${options.profile}`,
    `--host-resolver-rules=MAP ${options.route}`,
    '--remote-debugging-pipe',
    '--enable-unsafe-extension-debugging',
    '--test-type', // hides the browser's warning about the other flags
    '--no-first-run',
    '--no-default-browser-check',
    '--no-pings',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    `--disable-features=${DISABLED_FEATURES.join()}`,
    '--disable-search-engine-choice-screen',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    options.firstWindow ? `--app=${options.firstWindow.page}` : '--no-startup-window',
    '--password-store=basic',
    '--use-mock-keychain',
    ...(process.platform === 'linux' ? [`--class=${options.windowClass}`] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(options.isHeadless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    ...(options.hasDebuggingPort ? ['--remote-debugging-port=0'] : []),
  ];
}
