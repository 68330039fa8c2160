import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { longConversation } from '../apps/desktop/e2e/conversation-helpers.ts';
import { pageErrors } from '../apps/desktop/e2e/running-application.ts';
import { type RunningSample, startSample } from '../apps/desktop/e2e/sample-home.ts';
import { composer, send, untilShown } from '../apps/desktop/e2e/sending.ts';
import { atEnd } from './endings.ts';
import type { Figure } from './figures.ts';
import { readHoldings } from './holdings.ts';
import { Inspector } from './inspector.ts';
import { processorLoad } from './processes.ts';

const SESSIONS = Array.from({ length: 20 }, (_, number) => `work-${number}`);
const ROUNDS = 10;
const SIDE_BY_SIDE = 5;
/**
 * Every measurement shows this session. No messages are added to it, so it always needs the same number of elements in
 * the page.
 */
const UNCHANGED = 'unchanged';
/** Waits this long, so that the last changes are saved and idle connections are closed. */
const SETTLING_MS = 6000;
/** Waits this long, so that the changing hints in the message field stop and the page collects its garbage. */
const CALMING_MS = 25_000;
const IDLE_MS = 15_000;

/**
 * Compares what the application holds in memory after 200 turns with what it held after 20 turns. Then measures its
 * processor load while nobody uses it.
 */
export async function measureLasting(): Promise<Figure[]> {
  if (process.platform !== 'linux') {
    console.log('How the application lasts is measured on Linux only.');
    return [];
  }
  const inspector = await Inspector.prepare();
  const sample = await start(inspector.flags);
  const pid = Number(sample.application.process.pid);
  const page = await sample.application.onlyPage();
  await page.locator('[data-draft-id]').waitFor();
  await page.setViewportSize({ width: 1400, height: 900 });
  const main = await inspector.connect();
  const devTools = await page.context().newCDPSession(page);

  async function holdingsAfter(rounds: number) {
    await work(page, rounds);
    await visit(page, UNCHANGED);
    await sleep(SETTLING_MS);
    return readHoldings(pid, main, devTools);
  }
  // The first reading itself leaves some 10 MB of freed memory in the main process. Without this one, they would be
  // counted as growth.
  await readHoldings(pid, main, devTools);
  const first = await holdingsAfter(1);
  const last = await holdingsAfter(ROUNDS - 1);
  const turns = ROUNDS * SESSIONS.length;
  const reads = sample.provider.requests.filter(({ turn }) => turn?.toolResults.join().includes('export')).length;
  if (reads < turns) throw new Error(`Only ${reads} of ${turns} turns have read their file`);
  if (pageErrors.length > 0) throw new AggregateError(pageErrors.splice(0), 'The page has thrown');

  await composer(page).blur();
  await sleep(CALMING_MS);
  const idle = await processorLoad(pid, IDLE_MS);
  await composer(page).focus();
  const blinking = await processorLoad(pid, IDLE_MS);
  const idleBasis = `of one core, all processes, over ${IDLE_MS / 1000} s`;

  return [
    ...last.map(({ name, unit, amount }, index) => ({
      name,
      unit,
      ours: amount,
      bare: first[index]?.amount,
      aim: 1.3,
      basis: `after ${turns} turns, beside ${SESSIONS.length}`,
    })),
    { name: 'idle', unit: '%', ours: idle, aim: 1, basis: idleBasis },
    {
      name: 'idle, the cursor blinks',
      unit: '%',
      ours: blinking,
      basis: idleBasis,
    },
  ];
}

async function start(nodeFlags: string[]): Promise<RunningSample> {
  const starting = startSample({
    withSessions: false,
    launcher: process.execPath,
    args: [...nodeFlags, resolve('apps/desktop/dist/main.js')],
    // The agent's runtime compiles its scripts when it first runs in a new home folder. This cache contains the
    // compiled scripts of earlier runs, so that the benchmark does not wait for that.
    env: { BUN_RUNTIME_TRANSPILER_CACHE_PATH: resolve('node_modules/.cache/bun') },
    async prepare({ addSession, project }) {
      for (const id of SESSIONS) await addSession({ id, name: id, workingDirectory: project });
      await addSession({ id: UNCHANGED, name: UNCHANGED, messages: longConversation(2) });
    },
  });
  atEnd(async () => (await starting.catch(() => null))?.stop());
  const sample = await starting;
  let answers = 0;
  sample.provider.use({
    when: 'Explain',
    reply: ({ round }) =>
      round === 0
        ? { tool: { name: 'Read', input: { file_path: join(sample.project, 'src/cart.ts') } } }
        : { text: answer(++answers), pieces: 10, delayMs: 20 },
  });
  return sample;
}

/** Each answer is different, so that a cache without a size limit becomes visible. */
const answer = (number: number) => `## Order ${number}

The **total** is rounded once, in \`sum\`:

- not for each line
- see [the guide](https://example.com/${number})

| line | price |
| ---- | ----- |
| tea  | ${number} |

\`\`\`ts
const total = Math.round(sum(lines) + ${number});
\`\`\`
`;

/**
 * Runs `rounds` turns in each session. Sends the next message while a few answers are still running, as a person would.
 */
async function work(page: Page, rounds: number): Promise<void> {
  await page.evaluate(`window.ended = 0;
    window.stopCounting = appBridge.onSessionEvent(({ type }) => { if (type === 'complete') ended++; }); undefined`);
  const untilEnded = (turns: number) =>
    page.evaluate(`(async () => {
      while (ended < ${turns}) await new Promise((resolve) => setTimeout(resolve, 50));
    })()`);
  let sent = 0;
  for (let round = 0; round < rounds; round++) {
    for (const id of SESSIONS) {
      await visit(page, id);
      await send(page, `Explain order ${++sent}`);
      await untilEnded(sent - SIDE_BY_SIDE + 1);
    }
  }
  await untilEnded(sent);
  await page.evaluate('stopCounting()');
}

/**
 * Shows a session without reloading the page. After a reload, the browser would keep the old page in memory, and the
 * memory of both pages would be counted.
 */
async function visit(page: Page, sessionId: string): Promise<void> {
  const detail = JSON.stringify({ route: `allSessions/session/${sessionId}` });
  await page.evaluate(`dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail: ${detail} }))`);
  await untilShown(page, sessionId);
}
