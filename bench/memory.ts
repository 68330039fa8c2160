import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { sampleHome, startApplication } from './application.ts';
import { startBareBrowser } from './bare-browser.ts';
import { temporaryFolder } from './endings.ts';
import type { Figure } from './figures.ts';

/** The main process and the whole browser, beside a bare browser with as many windows. */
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
    await sleep(2000); // until both are at rest
    figures.push({
      name: `memory with ${windows} window${windows > 1 ? 's' : ''}`,
      unit: 'MB',
      ours: memoryOf(String(application.process.pid)),
      bare: memoryOf(String(bare.process.pid)),
      basis: 'measured once, without program files',
    });
  }
  return figures;
}

/** In MB, of a process and all below it. */
function memoryOf(pid: string): number {
  // Pages of program files are left out: any other open browser shares them, and would make the figure smaller.
  const own = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').matchAll(/^Pss_(?:Anon|Shmem): +(\d+) kB/gm);
  const children = readdirSync(`/proc/${pid}/task`).flatMap(
    (thread) => readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8').match(/\d+/g) ?? [],
  );
  return sum([...own].map(([, size]) => Number(size) / 1000)) + sum(children.map(memoryOf));
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
