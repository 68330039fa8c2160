import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { installAsOlder, OLDER_VERSION, packRelease } from '../apps/desktop/e2e/packed-release.ts';
import { configDir } from '../apps/desktop/e2e/running-application.ts';
import { manifestName } from '../apps/desktop/src/main/updates/manifest.ts';
import { releasePaths } from '../apps/desktop/src/main/updates/release.ts';
import { startFeed, type TestFeed } from '../apps/desktop/src/main/updates/test-releases.ts';
import { Versions } from '../apps/desktop/src/main/updates/versions.ts';
import { startApplication } from './application.ts';
import { atEnd, temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';
import { timeFirstPaint } from './start.ts';

const starts = 5;

/**
 * A script that is loaded into the main process. The first SIGUSR2 signal starts watching the event loop. The second
 * one writes the longest pause to a file.
 */
const PAUSE_WATCHER = `
const delays = require('node:perf_hooks').monitorEventLoopDelay({ resolution: 1 });
process.on('SIGUSR2', () => {
  if (!delays.enable()) require('node:fs').writeFileSync(__filename + '.ms', String(delays.max / 1e6));
});`;

/**
 * Compares the packaged release with the build of the checkout, and measures how long an update blocks the main
 * process. Works only on Linux.
 */
export async function measureRelease(): Promise<Figure[]> {
  const feed = await startFeed();
  atEnd(feed.close);
  const installed = join(feed.scratch, 'installed');
  await installAsOlder(await packRelease(feed), installed);
  const { launcher } = releasePaths(installed);
  const [home, checkoutHome] = [temporaryFolder(), temporaryFolder()];
  const compareStarts = async (name: string): Promise<Figure> => {
    const times = await takeTurns(starts, {
      ours: () => timeFirstPaint(home, { launcher }),
      bare: () => timeFirstPaint(checkoutHome),
    });
    return {
      name,
      unit: 'ms',
      ...percentile(50, times),
      aim: 1.05,
      basis: `median of ${starts} starts; bare is the checkout`,
    };
  };

  feed.answers.set(manifestName(process), (_, response) => response.writeHead(404).end()); // Hides the update for now.
  const fresh = await compareStarts('start of the release');
  const pause = await measurePause(feed, home, launcher);
  const updated = await compareStarts('start of an update');
  const running = new Versions(join(configDir(home), 'updates')).findNewerThan(OLDER_VERSION);
  if (running?.isOnTrial !== false) throw new Error('The update has not run after the quit');
  return [fresh, updated, pause];
}

/**
 * Measures the longest pause during an update. The update stays installed, so that its start can be measured
 * afterwards.
 */
async function measurePause(feed: TestFeed, home: string, launcher: string): Promise<Figure> {
  const watcher = join(feed.scratch, 'watcher.cjs');
  writeFileSync(watcher, PAUSE_WATCHER);
  const application = await startApplication(home, { launcher, env: { NODE_OPTIONS: `--require ${watcher}` } });
  const page = await application.onlyPage();
  const waitForState = async (wanted: string) => {
    for (;;) {
      const state = await page.evaluate('appBridge.getUpdateInfo().then((info) => info.downloadState)');
      if (state === wanted) return;
      if (state === 'error') throw new Error('The update failed');
      await sleep(200);
    }
  };
  await page.waitForLoadState();
  await waitForState('error'); // The update check at the start fails, because the feed offers nothing yet.
  await sleep(2000); // Waits until the page has finished its first requests.
  feed.answers.clear();

  application.process.kill('SIGUSR2');
  await page.evaluate('appBridge.checkForUpdates()');
  await waitForState('ready');
  application.process.kill('SIGUSR2');
  while (!existsSync(`${watcher}.ms`)) await sleep(50);
  await application.quit();
  return {
    name: 'longest pause in an update',
    unit: 'ms',
    ours: Number(readFileSync(`${watcher}.ms`, 'utf8')),
    aim: 50,
    basis: 'one update',
  };
}
