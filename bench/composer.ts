import type { StoredMessage } from '@zorva-agent/core';
import type { Page } from 'playwright-core';
import { openRoute } from '../apps/desktop/e2e/running-application.ts';
import { startSample } from '../apps/desktop/e2e/sample-home.ts';
import { atEnd } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const TURN_COUNT = 1000;
const ROUNDS = 10;
const WORD = 'keyboard';
const FIELD = '[role=textbox][aria-label=メッセージ]';

/**
 * Runs in the page. Adds a bare editable element, and measures for each key the time until the next frame is painted.
 */
const PREPARE = `{
  const bare = Object.assign(document.createElement('div'), { id: 'bare', contentEditable: 'plaintext-only' });
  bare.style.cssText = 'position: fixed; top: 60px; right: 20px; width: 300px; height: 90px; z-index: 999';
  document.body.append(bare);
  addEventListener('keydown', ({ timeStamp }) => {
    window.keyPainted = new Promise((resolve) => requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => resolve(performance.now() - timeStamp);
      port2.postMessage(null);
    }));
  }, true);
}`;

/**
 * Returns the React properties of all elements that display the turns. React replaces an element's properties when it
 * renders the element again, so a later comparison shows which elements were rendered.
 */
const PROPERTIES_OF_TURNS = `[...document.querySelectorAll('strong')].filter(({ textContent }) => textContent === '要点')
  .flatMap((element) => {
    const chain = [];
    for (let node = element; node && !node.querySelector('${FIELD}'); node = node.parentElement) chain.push(node);
    return chain.map((node) => Object.entries(node).find(([key]) => key.startsWith('__reactProps'))?.[1]);
  })`;

/**
 * Measures how long a typed letter takes to appear in the composer of a long session, while an answer arrives. For
 * comparison, measures the same in an empty editable element of the same page.
 */
export async function measureComposer(): Promise<Figure[]> {
  const sample = await startSample({
    withSessions: false,
    prepare: ({ addSession }) => addSession({ id: 'long', name: 'Long', messages: longConversation() }),
  });
  atEnd(() => sample.stop());
  const page = await sample.application.onlyPage();
  await openRoute(page, 'allSessions/session/long');
  await page.getByText('要点').last().waitFor();
  await page.evaluate(PREPARE);
  const redrawn = await countRedrawnByKeys(page);

  const text = '流れてくる長い答えです。 '.repeat(3000);
  sample.provider.use({ when: 'Stream', reply: { text, pieces: 3000, delayMs: 20 } });
  await page.evaluate(`appBridge.sendMessage('long', 'Stream')`);
  await page.getByText('流れてくる長い答えです。').first().waitFor();
  const times = await takeTurns(ROUNDS, { ours: () => timeKeys(page, FIELD), bare: () => timeKeys(page, '#bare') });
  const basis = `of ${ROUNDS * WORD.length} keys; 1,000 turns, an answer streaming`;
  return [
    { name: 'key to letter', unit: 'ms', ...percentile(50, times), aim: 2, basis: `median ${basis}` },
    { name: 'key to letter, slow ones', unit: 'ms', ...percentile(95, times), basis: `95th percentile ${basis}` },
    redrawn,
  ];
}

async function timeKeys(page: Page, selector: string): Promise<number[]> {
  await page.focus(selector);
  const times: number[] = [];
  for (const letter of WORD) {
    // Waits for a random time, so that keys arrive at any moment between two frames, as they do when a person types.
    await page.waitForTimeout(40 + Math.random() * 17);
    await page.keyboard.press(letter);
    times.push(await page.evaluate<number>('keyPainted'));
  }
  return times;
}

async function countRedrawnByKeys(page: Page): Promise<Figure> {
  // Types once before the comparison, so that the elements that load late are already rendered.
  await timeKeys(page, FIELD);
  const count = await page.evaluate<number>(`(window.drawn = ${PROPERTIES_OF_TURNS}).length`);
  await timeKeys(page, FIELD);
  const ours = await page.evaluate<number>(`${PROPERTIES_OF_TURNS}.filter((now, at) => now !== drawn[at]).length`);
  return {
    name: 'turn parts redrawn by keys',
    unit: '',
    ours,
    aim: 0,
    basis: `of ${count} elements, by ${WORD.length} keys`,
  };
}

function longConversation(): StoredMessage[] {
  return Array.from({ length: TURN_COUNT }, (_, turn): StoredMessage[] => [
    { id: `q${turn}`, type: 'user', content: `質問 ${turn}`, timestamp: 2 * turn + 1 },
    { id: `a${turn}`, type: 'assistant', content: `**要点** は ${turn} です。`, timestamp: 2 * turn + 2 },
  ]).flat();
}
