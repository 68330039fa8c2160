import type { Page } from 'playwright-core';
import { openRoute } from '../apps/desktop/e2e/running-application.ts';
import { startSample } from '../apps/desktop/e2e/sample-home.ts';
import { composer, untilShown } from '../apps/desktop/e2e/sending.ts';
import { atEnd } from './endings.ts';
import type { Figure } from './figures.ts';

const MESSAGES = 9;
const TYPING_MS = 2000;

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

/** Measures how long a person waits for an answer of Claude after typing a short message. */
export async function measureTypedMessages(): Promise<Figure[]> {
  const sample = await startSample({
    withSessions: false,
    prepare: ({ addSession }) => addSession({ id: 'typed', name: 'Typed' }),
  });
  atEnd(() => sample.stop());
  const page = await sample.application.onlyPage();
  await openRoute(page, 'allSessions/session/typed');
  await untilShown(page, 'typed');
  await page.evaluate(MEASURE);
  const times: number[] = [];
  for (let round = 0; round < MESSAGES; round++) times.push(await timeMessage(page, `!say answer ${round}`));
  const [median = Number.NaN] = times.toSorted((a, b) => a - b).slice(Math.floor(MESSAGES / 2));
  const basis = `median of ${MESSAGES} messages, each typed for ${TYPING_MS / 1000} s`;
  return [{ name: 'Enter to the first text', unit: 'ms', ours: median, aim: 300, basis }];
}

async function timeMessage(page: Page, text: string): Promise<number> {
  const time = page.evaluate<number>('nextAnswer()');
  await composer(page).click();
  await page.keyboard.type(text, { delay: TYPING_MS / text.length });
  await page.keyboard.press('Enter');
  return time;
}
