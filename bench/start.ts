import { once } from 'node:events';
import type { StartOptions } from '../apps/desktop/e2e/running-application.ts';
import { sampleHome, startApplication } from './application.ts';
import { paintTimeScript, startBareBrowser } from './bare-browser.ts';
import { temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const starts = 9;

/** How long a person waits for the first window. The browser's profile is there from an earlier start, as it usually is. */
export async function measureStart(): Promise<Figure[]> {
  const home = await sampleHome();
  const profile = temporaryFolder();
  const times = await takeTurns(starts, {
    ours: () => timeStart(home),
    async bare() {
      const start = Date.now();
      const browser = await startBareBrowser(profile);
      await browser.end();
      return browser.paintedAt - start;
    },
  });
  return [
    { name: 'start to first painted page', unit: 'ms', ...percentile(50, times), basis: `median of ${starts} starts` },
  ];
}

/** From the start of the application to its first painted page. */
export async function timeStart(home: string, options?: StartOptions): Promise<number> {
  const start = Date.now();
  const application = await startApplication(home, options);
  const [page] = await application.waitForPages(1);
  const paintedAt = Number(await page?.evaluate(paintTimeScript));
  application.process.kill();
  await once(application.process, 'exit');
  return paintedAt - start;
}
