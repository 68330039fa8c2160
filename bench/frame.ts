import { cpSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import type { Page } from 'playwright-core';
import { startSample, type SampleHome } from '../apps/desktop/e2e/sample-home.ts';
import { atEnd } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const SESSIONS = 10_000;
const LABELS = 50;
const KINDS = 200;
const TURNS = 21;
/**
 * The comparison sorts the records this many times and divides the measured time, because a single sort is too fast to
 * be measured.
 */
const PASSES = 10;

/**
 * A script for the page. Flags or unflags a session. Ends when the sidebar's count and the session's row have changed,
 * and both changes have been painted.
 */
const flagAndPaint = (id: string) => `(async () => {
  const count = document.querySelector('[data-row-id="nav:flagged"] [data-count]');
  const row = document.querySelector('[data-session-id="${id}"]');
  const route = 'action/' + (count.textContent === '0' ? 'flag' : 'unflag') + '-session/${id}';
  const changes = [count, row].map((element) => new Promise((resolve) => {
    const observer = new MutationObserver(() => resolve(observer.disconnect()));
    observer.observe(element, { subtree: true, childList: true, characterData: true });
  }));
  window.dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail: { route } }));
  await Promise.all(changes);
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
})()`;

/**
 * Stores the sessions' records in the page, once sorted and once in mixed order. The mixed ones are needed because
 * sorting sorted records again takes almost no time. 6181 has no common factor with the number of records, so each
 * record occurs exactly once.
 */
const KEEP_RECORDS = `appBridge.getSessions().then((sorted) => {
  window.records = { sorted, mixed: sorted.map((_, at) => sorted[(at * 6181) % sorted.length]) };
})`;

const filterAndSort = (order: string) => `for (let pass = 0; pass < ${PASSES}; pass++) {
  records.${order}.filter((one) => !one.hidden && !one.isArchived).sort((a, b) => b.lastMessageAt - a.lastMessageAt);
}`;

/**
 * Measures flagging a session in a window with many sessions and labels. Compares this with filtering and sorting the
 * session records once.
 */
export async function measureFrame(): Promise<Figure[]> {
  const sample = await startSample({ withSessions: false, prepare: furnish });
  atEnd(() => sample.stop());
  const page = await sample.application.onlyPage();
  await page.locator('[data-row-id="nav:allSessions"]', { hasText: String(SESSIONS) }).waitFor({ timeout: 120_000 });
  await page.locator('[data-row-id="nav:labels"]').press('ArrowRight');
  await page.locator('[data-row-id="nav:label:label-49"]').waitFor();
  const id = await page.locator('[data-session-id]').nth(2).getAttribute('data-session-id');
  await page.evaluate(KEEP_RECORDS);
  const timeOf = await workClock(page);
  const compare = async (name: string, order: string, aim?: number): Promise<Figure> => {
    const times = await takeTurns(TURNS, {
      ours: () => timeOf(flagAndPaint(id ?? '')),
      bare: async () => (await timeOf(filterAndSort(order))) / PASSES,
    });
    return {
      name,
      unit: 'ms',
      ...percentile(50, times),
      aim,
      basis: `median of ${TURNS}; bare sorts ${order} records`,
    };
  };
  return [await compare('a flag among 10,000 sessions', 'mixed', 5), await compare('the same', 'sorted')];
}

/**
 * Returns a function that runs a script in the page and returns the processor time that the page's thread has used.
 * Waiting for a frame or for other processes does not count.
 */
async function workClock(page: Page): Promise<(script: string) => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  const now = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN) * 1000;
  };
  return async (script) => {
    await sleep(100); // Waits until earlier work in the page has ended.
    const start = await now();
    const { exceptionDetails } = await session.send('Runtime.evaluate', { expression: script, awaitPromise: true });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
    return (await now()) - start;
  };
}

async function furnish({ workspace, write, addSession }: SampleHome): Promise<void> {
  const label = (number: number) => ({ id: `label-${number % LABELS}`, name: `Label ${number}` });
  const families = Array.from({ length: LABELS / 5 }, (_, family) => ({
    ...label(family * 5),
    children: [1, 2, 3, 4].map((child) => label(family * 5 + child)),
  }));
  write('labels/config.json', { version: 1, labels: families });
  for (let kind = 0; kind < KINDS; kind++) {
    const id = `session-${kind}`;
    await addSession({
      id,
      name: `Session ${kind}`,
      lastMessageAt: Date.now() - kind * 60_000,
      sessionStatus: ['todo', 'done', 'backlog'][kind % 3],
      labels: [label(kind).id, label(kind * 7 + 1).id],
    });
    const folder = getSessionPath(workspace.rootPath, id);
    for (let copy = 1; copy < SESSIONS / KINDS; copy++) cpSync(folder, `${folder}-${copy}`, { recursive: true });
  }
}
