import { once } from 'node:events';
import { startApplication } from './application.ts';
import { paintTimeScript, startBareBrowser } from './bare-browser.ts';
import { temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const starts = 9;

/** How long a person waits for the first window. The browser's profile is there from an earlier start, as it usually is. */
export async function measureStart(): Promise<Figure[]> {
  const home = temporaryFolder();
  const profile = temporaryFolder();
  const times = await takeTurns(starts, {
    async ours() {
      const start = Date.now();
      const application = await startApplication(home);
      const [page] = await application.waitForPages(1);
      const paintedAt = Number(await page?.evaluate(paintTimeScript));
      application.process.kill();
      await once(application.process, 'exit');
      return paintedAt - start;
    },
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
