import { existsSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ComposerDriver } from './composer-driver.ts';
import { startSample, type RunningSample } from './sample-home.ts';
import { escapeFrom, storedSession } from './window-driver.ts';

let sample: RunningSample;
let composer: ComposerDriver;

const tiles = () => composer.page.getByRole('list', { name: '添付ファイル' }).getByRole('button');
const form = () => composer.page.locator('[data-slot=request]:not([inert])');
const button = (name: string) => form().getByRole('button', { name, exact: true });

beforeAll(async () => {
  sample = await startSample({
    async prepare({ addSession, write, workspace }) {
      write('plan.md', '# Move');
      const planPath = join(workspace.rootPath, 'plan.md');
      await addSession({
        id: 'plain-plan',
        name: 'Plain plan',
        permissionMode: 'safe',
        lastMessageAt: Date.now(),
        messages: [
          { id: 'asked', type: 'user', content: 'Plan it', timestamp: 1 },
          { id: 'plan', type: 'plan', content: '# Move', planPath, timestamp: 2 },
        ],
      });
    },
  });
  composer = await ComposerDriver.attach(sample);
  await composer.visit('cart');
  await composer.page.evaluate(() =>
    window.appBridge.sessionCommand('cart', { type: 'setPermissionMode', mode: 'ask' }),
  );
});
afterAll(() => sample?.stop());

test('picked, dropped and pasted files and a long paste reach the model, and a refused one is named', async () => {
  const { page } = composer;
  const picked = ['picked.txt', 'id.pem', 'large.zip'].map((name) => join(sample.home, name));
  for (const path of picked) writeFileSync(path, 'Picked');
  truncateSync(join(sample.home, 'large.zip'), 21 * 2 ** 20);
  const refusals = Promise.all(
    ['large.zip', 'huge.bin', 'empty.txt'].map((name) =>
      page.getByText(`${name} を添付できません`).waitFor({ state: 'attached' }),
    ),
  );
  await composer.pick(picked);
  await composer.expectFocus();
  await composer.field.blur();
  await composer.give('drop', { 'dropped.md': 'Dropped', 'huge.bin': 21 * 2 ** 20, 'empty.txt': '' });
  await composer.expectFocus();
  await composer.give('paste', { 'pasted.json': '{}' }, 'A cell of a table. ');
  await composer.give('paste', 'line\n'.repeat(100));
  await refusals;
  await expect.poll(() => tiles().count()).toBe(5);

  await composer.type('Five files');
  await composer.press('Enter');
  await composer.expectAsked('A cell of a table. Five files');
  const request = JSON.stringify(sample.provider.requests.map(({ body }) => body));
  for (const name of ['picked.txt', 'id.pem', 'dropped.md', 'pasted.json', 'pasted-text-1.txt']) {
    expect(request).toContain(name);
  }
  expect(await tiles().count()).toBe(0);
  await composer.untilIdle();
});

test('a permission applies only to the question that the user has seen, and the draft is kept behind the form', async () => {
  const { page } = composer;
  const [first, second] = [join(sample.project, 'first'), join(sample.project, 'second.txt')];
  const command = `echo \u202Esafe${'\n'.repeat(60)}touch ${first}`;
  sample.provider.use({
    when: 'Two changes',
    reply: [
      { tool: { name: 'Bash', input: { command } } },
      { tool: { name: 'Write', input: { file_path: second, content: 'All of this' } } },
      { text: 'Finished' },
    ],
  });
  await composer.field.click();
  await composer.type('Two changes');
  await composer.whileMainProcessWaits(async () => {
    await composer.press('Enter');
    await composer.give('paste', { 'kept.md': 'Kept' });
    await composer.type('AZ');
    await composer.press('ArrowLeft');
    await composer.compose('とちゅう');
  });

  const preview = form().getByRole('region', { name: '実行される内容' });
  await form().getByText('続きがあります').waitFor();
  expect(await preview.textContent()).toMatch(/U\+202Esafe\s+touch /);
  // The size of the smallest window, at a zoom of 150% and of 100%.
  for (const [width, height] of [
    [533, 400],
    [800, 600],
  ] as const) {
    await page.setViewportSize({ width, height });
    await expect.poll(async () => (await button('拒否').boundingBox())?.y).toBeLessThan(height - 30);
  }
  await button('許可').and(page.locator('[aria-disabled=false]')).waitFor();
  // Simulates the second click of an impatient user, which hits the next form as soon as it appears.
  await page.evaluate(() => {
    const observer = new MutationObserver(() => {
      const forms = [...document.querySelectorAll('[data-slot=request]')];
      const next = forms.find(({ textContent }) => textContent.includes('All of this'));
      if (!next) return;
      observer.disconnect();
      next.querySelector<HTMLElement>('button[aria-disabled]')?.click();
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  await composer.press('Tab', 'Tab');
  await page.keyboard.down('Enter');

  await preview.getByText('All of this').waitFor();
  expect(existsSync(first)).toBe(true);
  await button('許可').and(page.locator('[aria-disabled=false]')).focus();
  await page.keyboard.down('Enter'); // Simulates that the key is still held down from the previous form.
  await page.keyboard.up('Enter');
  await composer.press('Tab', 'Tab', 'Enter');
  await page.getByText('Finished').waitFor();
  expect(existsSync(second)).toBe(false);

  await composer.type('!');
  await composer.expectShown('Aとちゅう!Z');
  expect(await tiles().count()).toBe(1);
  await page.setViewportSize({ width: 1300, height: 800 });
  await composer.untilIdle();
});

test('a permission question appears only when the user pauses typing, and keeps the typed text', async () => {
  const { page } = composer;
  await composer.clear();
  sample.provider.use({
    when: 'Ask me',
    reply: [{ tool: { name: 'Bash', input: { command: 'touch asked' } } }, { text: 'Never mind' }],
  });
  const question = page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        window.appBridge.onSessionEvent(({ type }) => type === 'permission_request' && resolve());
      }),
  );
  let isAsked = false;
  void question.then(() => (isAsked = true));
  await composer.type('Ask me');
  await composer.press('Enter');
  let typed = '';
  for (let more = 5; more > 0; more -= Number(isAsked)) {
    await page.keyboard.type('a', { delay: 50 });
    typed += 'a';
  }
  await composer.compose('つづき');
  await button('拒否').click();
  await page.getByText('Never mind').waitFor();
  await composer.expectShown(`A${typed.slice(1)}つづき`);
  await composer.untilIdle();
});

test('a draft belongs to its session, and returns before the new text if it could not be sent', async () => {
  const { page } = composer;
  await composer.clear();
  await composer.give('paste', { 'mine.md': 'Mine' });
  await page.getByRole('list', { name: '添付ファイル' }).getByText('mine.md').waitFor();
  await composer.type('AZ');
  await composer.press('ArrowLeft');
  await composer.visit('sales');
  await composer.expectShown('');
  expect(await tiles().count()).toBe(0);
  await composer.visit('cart');
  await page.evaluate(() => dispatchEvent(new CustomEvent('zorva:focus-input')));
  await composer.type('-');
  await composer.expectShown('A-Z');
  const files = await tiles().count();
  expect(files).toBeGreaterThan(0);

  // Damages the request, so that the main process refuses it. The refusal arrives while the next word is being
  // composed.
  await page.evaluate(() => {
    const { stringify } = JSON;
    JSON.stringify = (...args: [unknown]) => stringify(...args)?.replace('sessions:sendMessage', 'garbled');
  });
  await composer.whileMainProcessWaits(async () => {
    await composer.press('Enter');
    await composer.type('1');
    await composer.compose('つぎ');
  });
  await page.getByText('Failed to send message').waitFor();
  await composer.confirm('次');
  await composer.expectShown('A-Z\n1次');
  await composer.type('.');
  await composer.expectShown('A-Z\n1次.');
  expect(await tiles().count()).toBe(files);
  await page.reload();
});

test('another part of the page can replace the text, and undo brings it back', async () => {
  const { page } = composer;
  await composer.visit('sales');
  await composer.clear();
  await composer.type('draft');
  await page.evaluate((detail) => dispatchEvent(new CustomEvent('zorva:insert-text', { detail })), { text: 'Hello' });
  await composer.type('!');
  await composer.expectShown('Hello!');
  await composer.press('Control+z');
  await composer.press('Control+z');
  await composer.expectShown('Draft');
  await composer.clear();
});

test('an accepted plan runs only once, either immediately or after compacting the conversation', async () => {
  const { page } = composer;
  await composer.visit('plain-plan');
  await page.getByRole('button', { name: /Accept/ }).click();
  await page.getByRole('menuitem').first().click();
  await composer.expectAsked('Plan approved, please execute.');
  expect(await storedSession(page, 'plain-plan')).toMatchObject({ permissionMode: 'allow-all' });
  await composer.untilIdle();

  // Uses a session with earlier messages, because the runtime needs a conversation that it can compact.
  const planPath = join(sample.workspace.rootPath, 'plan.md');
  await page.evaluate((detail) => dispatchEvent(new CustomEvent('zorva:approve-plan-with-compact', { detail })), {
    sessionId: 'plain-plan',
    planPath,
  });
  const messages = () => page.evaluate(async () => (await window.appBridge.getSessionMessages('plain-plan'))?.messages);
  await expect.poll(messages).toContainEqual(expect.objectContaining({ content: '/compact' }));
  await page.reload();
  await expect.poll(messages).toContainEqual(expect.objectContaining({ statusType: 'compaction_complete' }));
  await composer.expectAsked(`Read the plan at ${planPath} and execute it.`);
  await composer.untilIdle();
  expect(composer.asked('Read the plan at')).toHaveLength(1);
  expect(JSON.stringify(sample.provider.requests.at(-1)?.body)).not.toContain('interrupted by the user');
});

test('the edit popover adds a label, and the sidebar shows it', async () => {
  const { page } = composer;
  const file_path = join(sample.workspace.rootPath, 'labels/config.json');
  const config = JSON.parse(readFileSync(file_path, 'utf8'));
  const content = JSON.stringify({ ...config, labels: [{ id: 'zebra', name: 'シマウマ' }, ...config.labels] });
  sample.provider.use({
    when: 'Add new label zebra',
    reply: [
      { tool: { name: 'Read', input: { file_path } } },
      { tool: { name: 'Write', input: { file_path, content } } },
      { text: 'It is there' },
    ],
  });
  await composer.visit('sales');
  await composer.field.click();
  await page.setViewportSize({ width: 1300, height: 600 });
  await composer.type('#zebra');
  await composer.press('Enter');
  const popover = page.getByRole('dialog', { name: 'Add Label' });
  await popover.waitFor();
  await composer.expectShown('Add new label zebra');
  await expect.poll(async () => (await popover.boundingBox())?.y).toBeGreaterThanOrEqual(0);
  await composer.give('paste', { 'colors.md': 'Black and white' });
  await popover.getByText('colors.md').waitFor();
  await composer.press('Enter');
  await popover.getByText('It is there').waitFor();
  expect(JSON.stringify(sample.provider.requests.map(({ body }) => body))).toContain('colors.md');
  await composer.untilIdle();
  await escapeFrom(page, 'dialog');
  await composer.field.and(page.locator(':focus')).waitFor();
  await page.locator('[data-row-id="nav:labels"]').press('ArrowRight');
  await page.locator('[data-row-id]', { hasText: 'シマウマ' }).waitFor();
});
