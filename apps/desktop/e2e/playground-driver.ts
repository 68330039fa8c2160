import { join } from 'node:path';
import { BrowserMissingError, findBrowser } from '@zorva-agent/shell/find-browser';
import { chromium, type Locator, type Page } from 'playwright-core';
import { preview as servePages } from 'vite';
import { builtFolder } from './built-folder.ts';
import { PATIENCE_MS } from './patience.ts';

export interface Playground {
  page: Page;
  /** The element that contains the displayed entry. */
  preview: Locator;
  /** Shows an entry, or one of its variants. The arguments are the texts of their buttons. */
  show(entry: string, variant?: string): Promise<void>;
  /** Returns the input for a property. */
  control(name: string): Locator;
  expandGroups(): Promise<void>;
  stop(): Promise<void>;
}

/**
 * Opens the built playground in an ordinary browser tab. In a window of the application it would use the real bridge.
 */
export async function openPlayground(beforeLoad?: (page: Page) => unknown): Promise<Playground> {
  const executablePath = findBrowser();
  if (!executablePath) throw new BrowserMissingError();
  const server = await servePages({
    configFile: false,
    appType: 'mpa',
    logLevel: 'warn',
    build: { outDir: join(builtFolder, 'renderer') },
    preview: { host: '127.0.0.1', port: 0 },
  });
  const browser = await chromium.launch({ executablePath });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  page.setDefaultTimeout(PATIENCE_MS);
  await beforeLoad?.(page);
  await page.goto(`${server.resolvedUrls?.local[0]}playground.html`);
  const sidebar = page.getByRole('navigation', { name: 'Components' });

  async function expandGroups() {
    await sidebar.waitFor();
    await sidebar.locator('[aria-expanded=false]').evaluateAll((groups) => {
      for (const group of groups) if (group instanceof HTMLElement) group.click();
    });
  }

  return {
    page,
    preview: page.locator('[data-slot=preview]'),
    expandGroups,
    async show(entry, variant) {
      await expandGroups();
      await sidebar.getByRole('button', { name: entry, exact: true }).click();
      if (variant) await page.locator(`[data-variant-name=${JSON.stringify(variant)}]`).click();
    },
    control: (name) =>
      page.getByRole('complementary', { name: 'Variants and props' }).getByLabel(name, { exact: true }),
    async stop() {
      await browser.close();
      await server.close();
    },
  };
}
