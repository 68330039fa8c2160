import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { removeTestFolder } from '@zorva-agent/shared/utils/test-folders';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { build } from 'esbuild';
import { chromium, type Browser, type Page } from 'playwright-core';
import { debuggingAddress } from './browser/browser.ts';
import { pageScriptOptions } from './page-script-options.ts';
import { Shell } from './shell.ts';
import type { Bounds, ShellOptions } from './types.ts';
import type { ShellWindow } from './windows/shell-window.ts';

/**
 * The application's page script. It stores the link in the global variable `bridge`, so that the tests can use it. It
 * also reports each new page to the main process, and stores the events of the channel `early` from the start.
 */
const bridgeScript = `
  Object.defineProperty(window, 'bridge', { value: link });
  window.heardEarly = [];
  link.hear('early', (...args) => window.heardEarly.push(...args));
  link.tell('new-page');
`;

const page = `<!doctype html>
  <title>Test</title>
  <a id="link" href="https://example.org/">Elsewhere</a>
  <a id="window-link" href="https://example.org/" target="_blank">Elsewhere, in a new window</a>
  <iframe
    sandbox="allow-same-origin allow-top-navigation-by-user-activation"
    srcdoc='<a href="https://example.org/" target="_top">Elsewhere, from a frame</a>'
  ></iframe>`;

/** A small application for the shell's tests. Its pages have their link in the global variable `bridge`. */
export class TestApplication {
  readonly shell: Shell;
  readonly folder: string;
  /** The ids of the pages that have loaded so far, in order. */
  readonly newPages: number[] = [];

  static async start(options: Partial<ShellOptions> = {}, firstBounds?: Bounds): Promise<TestApplication> {
    const folder = mkdtempSync(join(tmpdir(), 'shell-test-'));
    const file = (name: string) => join(folder, name);
    await build({
      ...pageScriptOptions,
      entryPoints: [join(import.meta.dirname, 'page', 'index.ts')],
      outfile: file('shell.js'),
    });
    writeFileSync(file('bridge.js'), bridgeScript);
    writeFileSync(file('index.html'), page);
    const application = new TestApplication(folder, {
      id: 'shell-test',
      name: 'Shell test',
      dataDir: file('data'),
      pagesDir: folder,
      pageScripts: [file('shell.js'), file('bridge.js')],
      headless: true,
      debuggingPort: true,
      ...options,
    });
    application.shell.answer('new-page', ({ id }) => application.newPages.push(id));
    await application.shell.start(firstBounds).catch(async (error: unknown) => {
      await application.end();
      throw error;
    });
    return application;
  }

  private constructor(folder: string, options: ShellOptions) {
    this.folder = folder;
    this.shell = new Shell(options);
  }

  /** Connects a driver to the application's browser. */
  browser(): Promise<Browser> {
    const connect = async () => chromium.connectOverCDP(await debuggingAddress(join(this.folder, 'data')));
    return eventually(connect); // retried, because the browser may not have started yet
  }

  async end(): Promise<void> {
    await this.shell.dispose();
    await removeTestFolder(this.folder);
  }
}

/** Returns the window's page once it has loaded. */
export async function pageOf(browser: Browser, window: ShellWindow): Promise<Page> {
  const pages = () => browser.contexts().flatMap((context) => context.pages());
  const page = await eventually(() => {
    const found = pages().find((candidate) => candidate.url() === window.page.url);
    if (!found) throw new Error(`${window.page.url} does not open`);
    return found;
  });
  page.on('dialog', () => {}); // without a listener, Playwright would close the browser's dialogs before the shell can answer them
  await page.waitForLoadState();
  return page;
}
