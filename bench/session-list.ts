/*
 * Opens two applications, one with 10,000 sessions and one with 100, and times the same actions in
 * both. Each action is a piece of script that runs inside the page, where the time until the
 * list's text changes is measured, so the connection to the browser is not part of it. The actions
 * build on the state that earlier ones leave behind, so their order matters. Session `s3` receives
 * the commands and the message. A last figure, taken only in the large list, counts rows instead
 * of time.
 */
import type { Page } from 'playwright-core';
import { startSample } from '../apps/desktop/e2e/sample-home.ts';
import { atEnd } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const STATUSES = ['todo', 'backlog', 'done'];
const TURNS = 20;

/**
 * A function that runs in the page. Measures the time from the call of `act` until the list has changed and its layout
 * is complete.
 */
const TIME_UNTIL_REDRAWN = `async (act) => {
  const list = () => document.querySelector('[aria-label=Sessions]');
  await new Promise((resolve) => setTimeout(resolve, 150));
  const before = list().textContent;
  const changed = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (!list() || list().textContent === before) return;
      observer.disconnect();
      resolve();
    });
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  const start = performance.now();
  act();
  await changed;
  list().offsetHeight;
  return performance.now() - start;
}`;

/** Measures how much slower a list of 10,000 sessions is than a list of 100. */
export async function measureSessionList(): Promise<Figure[]> {
  const pages = { ours: await openWith(10_000), bare: await openWith(100) };
  // The acts of one turn must each change the list's text, because the script in the page waits
  // for that change without a time limit. Together they should lead back to the state before, so
  // that the next turn can repeat them.
  const measure = async (name: string, ...acts: string[]): Promise<Figure> => {
    const timesIn = (page: Page) => async () => {
      const times: number[] = [];
      // The act is wrapped in a function, so it does not run while the expression is put together
      // but only when the observer is in place.
      for (const act of acts) times.push(await page.evaluate<number>(`(${TIME_UNTIL_REDRAWN})(() => ${act})`));
      return times;
    };
    // A turn returns one time for each act, so two acts need 20 / 2 = 10 turns to give 20 times.
    const times = await takeTurns(TURNS / acts.length, { ours: timesIn(pages.ours), bare: timesIn(pages.bare) });
    return {
      name,
      unit: 'ms',
      ...percentile(50, times),
      aim: 3,
      basis: `median of ${TURNS}; 10,000 sessions beside 100`,
    };
  };
  const click = (selector: string) => `document.querySelector('${selector}').click()`;
  const setLabels = (labels: string) => `appBridge.sessionCommand('s3', { type: 'setLabels', labels: ${labels} })`;

  const view = await measure(
    'click on a view',
    click('[data-row-id="nav:flagged"]'),
    click('[data-row-id="nav:allSessions"]'),
  );
  // `s3` has an odd number and so starts without labels. The second command removes the label
  // again.
  const event = await measure('command to the redrawn row', setLabels(`['bug']`), setLabels('[]'));
  // Runs before the filter is typed, while the rows of the other sessions are still in the list.
  const redrawn = await countRowsRedrawnByText(pages.ours);
  for (const page of Object.values(pages)) {
    await page.getByRole('button', { name: 'チャットをフィルター' }).click();
    await page.keyboard.insertText('完了');
  }
  // The same click serves as both acts: the first switches the chip and the second switches it
  // back.
  const toggle = click('[role=menuitem][aria-current]');
  return [view, await measure('click on a chip', toggle, toggle), event, redrawn];
}

/**
 * Counts the rows of other sessions that are rendered again during an answer. React replaces an element's properties
 * when it renders the element again, so comparing the properties shows which rows were rendered.
 */
async function countRowsRedrawnByText(page: Page): Promise<Figure> {
  // The first piece of text sets the baseline, so rows redrawn by sending the message do not
  // count. The comparison is by identity: a row counts if its properties object at the last piece
  // of text was not there at the first. A row that was rendered several times in between still
  // counts once.
  const ours = await page.evaluate<number>(`new Promise((resolve) => {
    const propertiesOfRows = () => [...document.querySelectorAll('[id^=item-]:not(#item-s3)')].map(
      (row) => Object.entries(row).find(([key]) => key.startsWith('__reactProps'))[1],
    );
    let before;
    let now;
    appBridge.onSessionEvent(({ type }) => {
      if (type === 'text_delta') {
        now = propertiesOfRows();
        before ??= now;
      }
      if (type === 'text_complete') resolve(now.filter((properties) => !before.includes(properties)).length);
    });
    appBridge.sendMessage('s3', '!slow ${'word '.repeat(40)}');
  })`);
  return { name: 'other rows redrawn by text', unit: '', ours, aim: 0, basis: 'while one answer streams' };
}

/**
 * The count must be a multiple of 100, because sessions are added in full batches: 150 would give
 * 200.
 */
async function openWith(count: number): Promise<Page> {
  const starting = startSample({
    withSessions: false,
    async prepare({ addSession }) {
      const add = (number: number) =>
        addSession({
          id: `s${number}`,
          name: `Session ${number}`,
          lastMessageAt: Date.now() - (number + 24) * 3_600_000,
          isFlagged: number % 4 === 0,
          sessionStatus: STATUSES[number % STATUSES.length],
          labels: number % 2 === 0 ? ['code', `priority::${number % 5}`] : [],
          messages: [{ id: 'question', type: 'user', content: 'Hello', timestamp: 1 }],
        });
      for (let first = 0; first < count; first += 100) {
        await Promise.all(Array.from({ length: 100 }, (_, offset) => add(first + offset)));
      }
    },
  });
  // Registered before the start is awaited, so the application is also stopped if a later step
  // here fails.
  atEnd(async () => (await starting).stop());
  const page = await (await starting).application.onlyPage();
  // The later measurements need the row of `s3`, and the loader must be gone so that it does not
  // disturb them.
  await page.locator('#item-s3').waitFor();
  await page.locator('#_loader').waitFor({ state: 'detached' });
  return page;
}
