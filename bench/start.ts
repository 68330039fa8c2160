import { cpSync } from 'node:fs';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import type { StartOptions } from '../apps/desktop/e2e/running-application.ts';
import { sampleHome, startApplication } from './application.ts';
import { paintTimeScript, startBareBrowser } from './bare-browser.ts';
import { temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const starts = 7;
/**
 * After a start, the benchmark waits this long before it connects to the browser, because connecting would slow down
 * the start. A start takes less time than this on an idle machine.
 */
const undisturbedMs = 2500;

/** A script for a page. It returns the time at which the first session's title was painted. */
const listTimeScript = `new Promise((resolve) => {
  const observer = new PerformanceObserver((list) => {
    const title = list.getEntries().find(({ identifier }) => identifier === 'session-title');
    if (title) resolve(performance.timeOrigin + title.startTime);
  });
  observer.observe({ type: 'element', buffered: true });
})`;

/**
 * Measures how long a person waits for the list of sessions. The browser's profile already exists from an earlier
 * start, as it usually does.
 */
export async function measureStart(): Promise<Figure[]> {
  const home = await sampleHome();
  const profile = temporaryFolder();
  const paints: number[] = [];
  const times = await takeTurns(starts, {
    async ours() {
      const [list = NaN, paint = NaN] = await timeStart(home, [listTimeScript, paintTimeScript], { undisturbedMs });
      paints.push(paint);
      return list;
    },
    async bare() {
      const start = Date.now();
      const browser = await startBareBrowser(profile);
      await browser.end();
      return browser.paintedAt - start;
    },
  });
  const basis = `median of ${starts} starts; bare is a static page`;
  const paint = percentile(50, { ours: paints.slice(1), bare: times.bare });
  return [
    { name: 'start to the drawn session list', unit: 'ms', ...percentile(50, times), aim: 1.75, basis },
    { name: 'of that, to the first painted page', unit: 'ms', ...paint, basis },
  ];
}

/** Compares a start with 10,000 sessions with a start that has only the few sessions of the sample data. */
export async function measureLongStart(): Promise<Figure[]> {
  const few = await sampleHome();
  const many = await sampleHome(async ({ workspace, addSession }) => {
    await addSession({ id: '261221-brave-otter', name: 'A session like many others' });
    const folder = getSessionPath(workspace.rootPath, '261221-brave-otter');
    for (let copy = 1; copy < 10_000; copy++) cpSync(folder, `${folder}-${copy}`, { recursive: true });
  });
  const measure = (home: string) => () => timeStart(home, [listTimeScript], { undisturbedMs });
  const times = await takeTurns(starts, { ours: measure(many), bare: measure(few) });
  const basis = `median of ${starts} starts; bare is ours with few sessions`;
  return [{ name: 'start with 10,000 sessions', unit: 'ms', ...percentile(50, times), aim: 1.3, basis }];
}

/** Returns the time from the start of the application to its first painted page. */
export function timeFirstPaint(home: string, options?: StartOptions): Promise<number[]> {
  return timeStart(home, [paintTimeScript], options);
}

/**
 * Starts the application and runs each script in its page. Each script returns the time of an event in the page.
 * Returns how long after the start each event happened.
 */
async function timeStart(home: string, scripts: string[], options?: StartOptions): Promise<number[]> {
  const start = Date.now();
  const application = await startApplication(home, options);
  const page = await application.onlyPage();
  const moments = await Promise.all(scripts.map((script) => page.evaluate<number>(script)));
  await application.quit();
  return moments.map((moment) => moment - start);
}
