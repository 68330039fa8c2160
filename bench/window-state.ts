/*
 * Starts two sample applications, one with 10,000 sessions and one with 10, and times the same two
 * actions in both. Timings of the large one go to `takeTurns` as `ours`, those of the small one as
 * `bare`. The text-delta measurement finishes before the first restart for the start measurement.
 * Both samples stay in use until the handlers given to `atEnd` stop them.
 */
import { type RunningSample, startSample } from '../apps/desktop/e2e/sample-home.ts';
import { atEnd } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const TURNS = 3;
const DELTAS = 60;

/** Measures how much slower a window is if its workspace has 10,000 sessions instead of 10. */
export async function measureWindowState(): Promise<Figure[]> {
  const [many, few] = [await startWith(10_000), await startWith(10)];
  const measure = async (name: string, time: (sample: RunningSample) => Promise<number>): Promise<Figure> => {
    const times = await takeTurns(TURNS, { ours: () => time(many), bare: () => time(few) });
    return {
      name,
      unit: 'ms',
      ...percentile(50, times),
      aim: 1.5,
      basis: `median of ${TURNS}; 10,000 sessions beside 10`,
    };
  };
  return [await measure('script for a text delta', timeDelta), await measure('start to the first list', timeStart)];
}

/**
 * Lets the model answer in the displayed session. In the middle of the answer, measures how long the page's scripts run
 * for each new piece of text.
 */
async function timeDelta({ application }: RunningSample): Promise<number> {
  const page = await application.onlyPage();
  const browser = await page.context().newCDPSession(page);
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' });
  // `ScriptDuration` is a running total in seconds, so only the difference of two readings is
  // useful. A missing metric gives NaN, not a false zero.
  const scriptTime = async () =>
    (await browser.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? NaN;
  // Counts only events that arrive after the call, then unsubscribes.
  const waitFor = (count: number, wanted: string) =>
    page.evaluate(`new Promise((resolve) => {
      let seen = 0;
      const off = appBridge.onSessionEvent(({ type }) => type === '${wanted}' && ++seen === ${count} && resolve(off()));
    })`);

  await page.evaluate(`appBridge.sendMessage('s0', 'Stream')`);
  await waitFor(5, 'text_delta');
  const before = await scriptTime();
  await waitFor(DELTAS, 'text_delta');
  const seconds = (await scriptTime()) - before;
  // Without this wait, leftover deltas of this answer would count towards the next turn in the
  // same window.
  await waitFor(1, 'complete');
  return (seconds * 1000) / DELTAS;
}

async function timeStart(sample: RunningSample): Promise<number> {
  await sample.application.quit();
  const start = performance.now();
  await sample.restart();
  await waitForList(sample);
  return performance.now() - start;
}

async function startWith(count: number): Promise<RunningSample> {
  const starting = startSample({
    withSessions: false,
    async prepare({ addSession }) {
      // Adds ten sessions at a time, so `count` must be a multiple of 10: 15 would create 20.
      for (let number = 0; number < count; number += 10) {
        const add = (_: unknown, offset: number) =>
          addSession({
            id: `s${number + offset}`,
            name: `Session ${number + offset}`,
            lastMessageAt: Date.now() - (number + offset) * 3_600_000,
            messages: [{ id: 'question', type: 'user', content: 'Hello', timestamp: 1 }],
          });
        await Promise.all(Array.from({ length: 10 }, add));
      }
    },
  });
  atEnd(async () => (await starting).stop());
  const sample = await starting;
  // 5 deltas before the first reading and 60 between the readings leave 25 of the 90 pieces, so
  // the answer is still running at the second reading.
  const pieces = DELTAS + 30;
  sample.provider.use({ when: 'Stream', reply: { text: 'word '.repeat(pieces), pieces, delayMs: 70 } });
  await waitForList(sample);
  return sample;
}

async function waitForList({ application }: RunningSample): Promise<void> {
  const page = await application.onlyPage();
  await page.evaluate(`new Promise((resolve) => {
    const look = () => (document.querySelector('[data-session-id="s0"]') ? resolve() : setTimeout(look, 10));
    look();
  })`);
}
