/*
 * Kills the application with SIGKILL in the middle of an answer, before an answer begins, and
 * after a second message was sent during a turn, then reads the stored session from the disk. Each
 * test has its own session, but they run in order on the same home: the second test uses the
 * application that the first has restarted. The last test leaves the application killed, so a test
 * after it would have to restart it first.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { loadSession } from '@zorva-agent/shared/sessions';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { configDir } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { composer, go, send, started } from './window-driver.ts';

// Tests what is kept after the application was killed. A killed application cannot save anything at its end.

const numbers = Array.from({ length: 2000 }, (_, index) => `n${index}`);

let sample: RunningSample;
/**
 * The reply to Begin is a function, so this flag is read at each request and can change between
 * two runs of the application.
 */
let isSilent = true;

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    prepare: ({ addSession }) =>
      Promise.all(
        ['busy', 'beginning', 'waiting'].map((id) => addSession({ id, name: id, permissionMode: 'allow-all' })),
      ),
  });
  // The numbers come in 2000 pieces, 100 ms apart, which takes about 200 seconds.
  sample.provider.use(
    { when: 'Count', reply: [tool('echo first'), { text: numbers.join(' '), pieces: 2000, delayMs: 100 }] },
    { when: 'Begin', reply: () => (isSilent ? { hang: true } : { text: 'Here you are.' }) },
  );
});

afterAll(() => sample.stop());

function tool(command: string) {
  return { tool: { name: 'Bash', input: { command, description: 'Run it' } } };
}

const stored = (id: string) => loadSession(sample.workspace.rootPath, id)?.messages ?? [];
/**
 * Leaves out the last word, because it may be cut off in the middle. For 'n11 n12 n1' the result
 * is 12, and without any match it is -1.
 */
const lastNumber = (text = '') => Number(/n(\d+)\s*(n\d*)?$/.exec(text.trim())?.[1] ?? -1);
const shown = (page: Page) => page.locator('main').innerText();

async function openIn(id: string): Promise<Page> {
  const page = await started(await sample.application.onlyPage());
  await go(page, `allSessions/session/${id}`);
  return page;
}

test('a busy turn is saved as it goes on', async () => {
  const page = await openIn('busy');
  await send(page, 'Count');
  const words = () => lastNumber(stored('busy').at(-1)?.content);
  // The turn runs for minutes, so only saving during the turn can have stored these words.
  await expect.poll(words).toBeGreaterThan(12);
  await sample.application.quit('SIGKILL');
  // Read after the kill, when the application can no longer add words.
  const last = words();
  expect(stored('busy')).toMatchObject([{ content: 'Count' }, { type: 'tool', toolResult: 'first' }, {}]);
  await sample.restart();
  const again = await openIn('busy');
  // The \b keeps n12 from matching the beginning of n120.
  await expect.poll(() => shown(again)).toMatch(new RegExp(`n${last}\\b[^]*Response interrupted`));
});

test('a message whose answer has not begun is answered after the next start', async () => {
  const page = await openIn('beginning');
  await send(page, 'Begin');
  await expect.poll(() => stored('beginning')).toMatchObject([{ content: 'Begin' }]);
  await expect.poll(() => sample.provider.requests.length).toBeGreaterThan(0);
  await sample.application.quit('SIGKILL');
  // Must change before the restart, because the application then asks the provider again by
  // itself. The message must not be stored a second time.
  isSilent = false;
  await sample.restart();
  const again = await openIn('beginning');
  await expect.poll(() => shown(again)).toMatch('Here you are.');
  expect(stored('beginning').filter(({ type }) => type === 'user')).toHaveLength(1);
});

test('a message that is sent during a turn stays a draft until it is stored', async () => {
  isSilent = true;
  const drafts = () => readFileSync(join(configDir(sample.home), 'drafts.json'), 'utf8');
  const page = await openIn('waiting');
  // Requests of the earlier tests stay in the list, so only growth beyond this number shows that
  // the new turn has begun.
  const asked = sample.provider.requests.length;
  await send(page, 'Begin');
  await expect.poll(() => sample.provider.requests.length).toBeGreaterThan(asked);
  await composer(page).fill('Long thought about');
  await expect.poll(drafts).toMatch('Long thought about');
  await composer(page).press('Enter');
  await expect.poll(drafts).not.toMatch('Long thought about');
  await sample.application.quit('SIGKILL');
  expect(stored('waiting')).toMatchObject([{ content: 'Begin' }, { content: 'Long thought about' }]);
});
