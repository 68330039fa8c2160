import { loadSession } from '@zorva-agent/shared/sessions';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningSample, startSample } from './sample-home.ts';
import { go, send, started } from './window-driver.ts';

// Nobody asks a killed application to save anything.

const numbers = Array.from({ length: 2000 }, (_, index) => `n${index}`);

let sample: RunningSample;
let isSilent = true;

beforeAll(async () => {
  sample = await startSample({
    withSessions: false,
    prepare: ({ addSession }) =>
      Promise.all(['busy', 'beginning'].map((id) => addSession({ id, name: id, permissionMode: 'allow-all' }))),
  });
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
  // The turn goes on for minutes: nothing but the saving in between can have brought them there.
  await expect.poll(words).toBeGreaterThan(12);
  await sample.application.quit('SIGKILL');
  const last = words();
  expect(stored('busy')).toMatchObject([{ content: 'Count' }, { type: 'tool', toolResult: 'first' }, {}]);
  await sample.restart();
  const again = await openIn('busy');
  await expect.poll(() => shown(again)).toMatch(new RegExp(`n${last}\\b`));
});

test('a message that no agent has begun to answer is answered after the next start', async () => {
  const page = await openIn('beginning');
  await send(page, 'Begin');
  await expect.poll(() => stored('beginning')).toMatchObject([{ content: 'Begin' }]);
  await expect.poll(() => sample.provider.requests.length).toBeGreaterThan(0);
  await sample.application.quit('SIGKILL');
  isSilent = false;
  await sample.restart();
  const again = await openIn('beginning');
  await expect.poll(() => shown(again)).toMatch('Here you are.');
  expect(stored('beginning').filter(({ type }) => type === 'user')).toHaveLength(1);
});
