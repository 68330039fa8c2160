/*
 * Opens sessions of different lengths in the running application, and streams answers into them,
 * to show whether cost grows with length. Openings are timed by the page's clock, and streaming by
 * the script time that the browser reports. All measurements share one page, so they run strictly
 * one after the other, and each answer must end before the next step.
 */
import type { CDPSession, Page } from 'playwright-core';
import { longConversation, openSession } from '../apps/desktop/e2e/conversation-helpers.ts';
import { type RunningSample, startSample } from '../apps/desktop/e2e/sample-home.ts';
import { send } from '../apps/desktop/e2e/sending.ts';
import { atEnd } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const OPENINGS = 7;
const ANSWERS = 3;
const SENTENCE = 'The **total** is rounded once, in `sum`, and not for each line of the order that was placed.\n\n';

/**
 * Measures how much slower the window is with a long conversation than with a short one. The figures of the short one
 * are returned as `bare`.
 */
export async function measureConversation(): Promise<Figure[]> {
  const starting = startSample({
    withSessions: false,
    async prepare({ addSession }) {
      const add = (id: string, turns: number) => addSession({ id, name: id, messages: longConversation(turns) });
      // Makes copies 0 to 7 of each length. Every timed opening needs a copy of its own, because
      // the figure is about first openings.
      for (let copy = 0; copy <= OPENINGS; copy++)
        for (const turns of [20, 1000]) await add(`s${turns}-${copy}`, turns);
      await add('s2', 2);
    },
  });
  // Registered before the start is awaited, so that the application is also stopped if a later
  // step fails. A failed start becomes null and leaves nothing to stop.
  atEnd(async () => (await starting.catch(() => null))?.stop());
  const sample = await starting;
  const page = await sample.application.onlyPage();
  await page.setViewportSize({ width: 1400, height: 900 });
  await openSession(page, 's2');
  const meter = await page.context().newCDPSession(page);
  await meter.send('Performance.enable');
  // Adds up the deltas and their characters in the page. `scriptTimePerDelta` resets these totals
  // before each answer.
  await page.evaluate(`window.appBridge.onSessionEvent((event) => {
    if (event.type === 'text_delta') window.streamed = { deltas: streamed.deltas + 1, length: streamed.length + event.delta.length };
  })`);

  // Each call of the returned function opens the next copy: `opener(20)` opens s20-0, then s20-1.
  const opener = (turns: number) => {
    let copy = 0;
    return () => open(page, `s${turns}-${copy++}`);
  };
  // Disables the animation between two sessions, because it would add the same time to both figures and hide their
  // difference.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const openings = await takeTurns(OPENINGS, { ours: opener(1000), bare: opener(20) });
  await page.emulateMedia({ reducedMotion: null });

  const stream = async (sessionId: string, kilobytes: number, ...spans: Span[]) => {
    await open(page, sessionId);
    return scriptTimePerDelta(sample, page, meter, kilobytes, spans);
  };
  const deltas = await takeTurns(ANSWERS, {
    ours: () => stream('s1000-0', 10, [1, 9]),
    bare: () => stream('s2', 10, [1, 9]),
  });
  // Compares two stretches of 10 KB within the same answer, so a rise shows the cost of the text
  // that is already there.
  const [start = 0, end = 0] = await stream('s20-0', 100, [1, 11], [88, 98]);

  return [
    {
      name: 'open 1,000 turns',
      unit: 'ms',
      ...percentile(50, openings),
      aim: 2,
      basis: `median of ${OPENINGS} first openings, beside 20 turns`,
    },
    {
      name: 'text delta, 1,000 turns',
      unit: 'ms',
      ...percentile(50, deltas),
      aim: 2,
      basis: `script time, median of ${ANSWERS} answers, beside 2 turns`,
    },
    {
      name: 'text delta, end of 100 KB',
      unit: 'ms',
      ours: end,
      bare: start,
      aim: 2,
      basis: 'script time over 10 KB, beside its start',
    },
  ];
}

/**
 * The part of an answer that is measured, in kilobytes. For example, `[1, 9]` means from the end of the first kilobyte
 * to the end of the ninth.
 */
type Span = [number, number];

/** Measures the time from the request to show the session until its turns are painted. */
function open(page: Page, sessionId: string): Promise<number> {
  // Waits until the first turn on the page is a different element from before; null covers the
  // moment when no turn is shown. Don't request the session that is already open, because its
  // element may never change. The timeout inside the last frame callback lets that frame be
  // painted before the clock is read.
  return page.evaluate<number>(`(async () => {
    const before = document.querySelector('[data-turn]');
    const start = performance.now();
    dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail: { route: 'allSessions/session/${sessionId}' } }));
    while ([null, before].includes(document.querySelector('[data-turn]'))) await new Promise(requestAnimationFrame);
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - start;
  })()`);
}

async function scriptTimePerDelta(
  sample: RunningSample,
  page: Page,
  meter: CDPSession,
  kilobytes: number,
  spans: Span[],
) {
  // For 10 kilobytes, the 94 characters of the sentence are repeated 107 times, which gives
  // 10,058. Sent in 100 pieces, that is about 100 characters per delta.
  const text = SENTENCE.repeat(Math.ceil((kilobytes * 1000) / SENTENCE.length));
  sample.provider.use({ when: 'Explain', reply: { text, pieces: kilobytes * 10, delayMs: 30 } });
  await page.evaluate('window.streamed = { deltas: 0, length: 0 }');
  await send(page, 'Explain');

  // Polling may notice the mark up to 100 ms late. That does no harm, because the delta count is
  // read together with the script time.
  async function readAt(kilobyte: number) {
    await page.evaluate(`(async () => {
      while (streamed.length < ${kilobyte * 1000}) await new Promise((resolve) => setTimeout(resolve, 100));
    })()`);
    const [deltas, { metrics }] = await Promise.all([
      page.evaluate<number>('streamed.deltas'),
      meter.send('Performance.getMetrics'),
    ]);
    // The browser reports the total script time in seconds. A missing metric gives NaN, so it
    // can't pass for a fast result.
    return { deltas, ms: 1000 * (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? Number.NaN) };
  }
  const times = [];
  for (const [from, to] of spans) {
    const first = await readAt(from);
    const last = await readAt(to);
    // Subtracting the first reading removes all earlier work. If 80 deltas add 160 ms, the result
    // is 2 ms per delta.
    times.push((last.ms - first.ms) / (last.deltas - first.deltas));
  }
  await page.locator('[data-processing]').waitFor({ state: 'detached' });
  return times;
}
