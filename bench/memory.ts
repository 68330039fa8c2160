import { setTimeout as sleep } from 'node:timers/promises';
import { sampleHome, startApplication } from './application.ts';
import { startBareBrowser } from './bare-browser.ts';
import { temporaryFolder } from './endings.ts';
import type { Figure } from './figures.ts';
import { memoryOf, processTree } from './processes.ts';

/**
 * Waits this long before measuring. The browser's internal pages grow during the first ten seconds, and a page's idle
 * workers end after thirty seconds.
 */
const UNTIL_REST_MS = 40_000;

/**
 * Compares the memory of the application, including its browser, with a bare browser that has the same number of
 * windows.
 */
export async function measureMemory(): Promise<Figure[]> {
  if (process.platform !== 'linux') {
    console.log('Memory is measured on Linux only: elsewhere, what processes share would count several times.');
    return [];
  }
  const figures: Figure[] = [];
  for (const windows of [1, 3]) {
    const application = await startApplication(await sampleHome());
    const [page] = await application.waitForPages(1);
    for (let open = 1; open < windows; open++) await page?.evaluate('appBridge.menuNewWindow()');
    await application.waitForPages(windows);
    const bare = await startBareBrowser(temporaryFolder(), windows);
    await sleep(UNTIL_REST_MS);
    figures.push({
      name: `memory with ${windows} window${windows > 1 ? 's' : ''}`,
      unit: 'MB',
      ours: memoryOf(processTree(Number(application.process.pid))),
      bare: memoryOf(processTree(Number(bare.process.pid))),
      basis: 'measured once at rest, without program files',
    });
  }
  return figures;
}
