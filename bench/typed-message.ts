/*
 * Types two short messages into each of several sessions per runtime and reports the median time
 * to the first text, separately for the first and the next answer. All sessions are created before
 * the application starts, and a runtime's connection is set up just before its sessions are
 * opened. The clock runs inside the page, from the Enter key to the first piece of text. A message
 * is sent only after the answer before it has ended, so answers do not overlap.
 */
import type { Page } from 'playwright-core';
import { openRoute } from '../apps/desktop/e2e/running-application.ts';
import { addOtherRuntimes, startSample } from '../apps/desktop/e2e/sample-home.ts';
import { composer, untilShown } from '../apps/desktop/e2e/sending.ts';
import { atEnd } from './endings.ts';
import type { Figure } from './figures.ts';

const AIM_MS = 300;

/** `aimOfFirst` returns the highest acceptable time for the first answer of a session, from the time for the next one. */
const RUNTIMES = [
  { name: 'Claude', connection: 'fake', typingMs: 2000, aimOfFirst: () => AIM_MS },
  { name: 'Codex', connection: 'codex', typingMs: 3000, aimOfFirst: (next: number) => next + 100 },
  { name: 'Copilot', connection: 'copilot', typingMs: 3000, aimOfFirst: (next: number) => next + 300 },
];
const SESSIONS = 5;

/** Runs in the page. Measures the time from the next Enter until the first text arrives, and waits for the answer's end. */
const MEASURE = `{
  let start;
  addEventListener('keydown', ({ key, timeStamp }) => { if (key === 'Enter') start = timeStamp; }, true);
  window.nextAnswer = () => new Promise((resolve) => {
    let time;
    const stop = appBridge.onSessionEvent(({ type }) => {
      if (type === 'text_delta') time ??= performance.now() - start;
      if (type !== 'complete') return;
      stop();
      resolve(time);
    });
  });
}`;

/** Measures how long a person waits for the first two answers of a session after typing a short message. */
export async function measureTypedMessages(): Promise<Figure[]> {
  const sample = await startSample({
    withSessions: false,
    async prepare({ home, addSession }) {
      addOtherRuntimes(home);
      // Each runtime gets sessions of its own, because a session can give only one first answer.
      for (const { connection } of RUNTIMES)
        for (let index = 0; index < SESSIONS; index++)
          await addSession({ id: `${connection}-${index}`, name: 'Typed', llmConnection: connection });
    },
  });
  atEnd(() => sample.stop());
  const page = await sample.application.onlyPage();
  const figures: Figure[] = [];
  for (const { name, connection, typingMs, aimOfFirst } of RUNTIMES) {
    await page.evaluate(`appBridge.setupLlmConnection({ slug: '${connection}', credential: 'gho_any' })`);
    const times: [first: number, next: number][] = [];
    for (let index = 0; index < SESSIONS; index++) {
      const id = `${connection}-${index}`;
      await openRoute(page, `allSessions/session/${id}`);
      await untilShown(page, id);
      // Evaluated again for each session. The braces in the script keep `start` local, so
      // repeating it does not declare the variable twice, and `nextAnswer` is replaced by one that
      // reads the newest `start`.
      await page.evaluate(MEASURE);
      // The elements are evaluated from left to right, so the second message is typed only when
      // the first answer is complete.
      times.push([await timeMessage(page, '!say one', typingMs), await timeMessage(page, '!say two', typingMs)]);
    }
    const [first, next] = [median(times.map(([time]) => time)), median(times.map(([, time]) => time))];
    const basis = `from Enter to the first text, median of ${SESSIONS} sessions, typed for ${typingMs / 1000} s`;
    // The limit for a first answer can depend on the measured next one: if Codex needs 120 ms for
    // the next answer, its first may take 220 ms. For Claude it stays at 300 ms.
    figures.push(
      { name: `${name}: first answer`, unit: 'ms', ours: first, aim: Math.round(aimOfFirst(next)), basis },
      { name: `${name}: next answer`, unit: 'ms', ours: next, aim: AIM_MS, basis },
    );
  }
  return figures;
}

async function timeMessage(page: Page, text: string, typingMs: number): Promise<number> {
  // Not awaited here: the page must listen before Enter is pressed, and the promise resolves only
  // after the answer that Enter starts. Awaiting it at this point would wait forever.
  const time = page.evaluate<number>('nextAnswer()');
  await composer(page).click();
  // Spreads the typing over the whole time: `!say one` has 8 characters, so 2,000 ms give a delay
  // of 250 ms for each. This time is not part of the result, but the application can use it to
  // prepare.
  await page.keyboard.type(text, { delay: typingMs / text.length });
  await page.keyboard.press('Enter');
  return time;
}

/**
 * Sorts a copy. Five times give the one at index 2; an even count gives the upper of the two
 * middle values, and an empty list gives NaN.
 */
const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN;
