/*
 * Runs two instances of the application whose first workspace is the same folder, and checks that
 * both show and keep the same conversation while each writes to it. Later tests move that folder
 * away and back, as a drive does, and use only windows of `first`. The order matters: the tests
 * continue one conversation, and the last one removes the workspace from the list and adds it
 * again.
 */
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { configDir } from './running-application.ts';
import { type RunningSample, startSample } from './sample-home.ts';
import { go, openWorkspace, row, send, started } from './window-driver.ts';

// Tests a workspace whose folder is shared with another instance, or is on a drive that disconnects and returns.

const ID = 'talk';
let first: RunningSample;
let second: RunningSample;

beforeAll(async () => {
  const messages = [{ id: 'm1', type: 'user', content: 'Earlier question', timestamp: 1 }] as const;
  first = await startSample({
    withSessions: false,
    prepare: ({ addSession }) => addSession({ id: ID, name: 'Talk', messages: [...messages] }),
  });
  // Started after the first instance, because it needs that one's workspace. It takes the place of
  // this sample's own first workspace, and the second entry stays.
  second = await startSample({
    withSessions: false,
    prepare: ({ home }) => {
      const file = join(configDir(home), 'config.json');
      const config = JSON.parse(readFileSync(file, 'utf8'));
      writeFileSync(file, JSON.stringify({ ...config, workspaces: [first.workspace, config.workspaces[1]] }));
    },
  });
});
afterAll(() => Promise.all([first.stop(), second.stop()]));

const conversation = (page: Page) => page.locator('[data-conversation]').innerText();
const open = async ({ application }: RunningSample) => {
  const page = await started(await application.onlyPage());
  await go(page, `allSessions/session/${ID}`);
  await expect.poll(() => conversation(page)).toMatch('Earlier question');
  return page;
};

test('two instances show one conversation, and neither loses messages of the other', async () => {
  const [one, other] = [await open(first), await open(second)];
  await send(one, '!slow One two three four five six seven eight nine ten');
  // The first `ten` ends the sent message, and `One two` after it begins the answer. `[^]*` also
  // matches line breaks, which `.` does not.
  await expect.poll(() => conversation(other)).toMatch(/ten\s[^]*One two/);
  // Makes the second instance change the session while the first one is answering. Neither change
  // may undo the other.
  await other.evaluate((id) => window.appBridge.sessionCommand(id, { type: 'flag' }), ID);
  for (const page of [one, other]) await expect.poll(() => conversation(page)).toMatch(/ten\s[^]*One two .* ten/);
  await send(other, '!say From the other');
  // The text must appear twice: in the sent message, and in the answer to it.
  await expect.poll(() => conversation(one)).toMatch(/One two .* ten[^]*From the other\s[^]*From the other/);

  await second.restart();
  const stored = await conversation(await open(second));
  expect(stored).toMatch(/^[^]*Earlier question[^]*One two .* ten[^]*From the other\s[^]*From the other/);
  // One in the message and one in the answer. A third would mean that merging the changes has
  // doubled something.
  expect(stored.match(/One two/g)).toHaveLength(2);
});

test('an older version of the file, put in place by a sync tool, loses no message, and both instances then stay quiet', async () => {
  const file = join(first.workspace.rootPath, 'sessions', ID, 'session.jsonl');
  const [one, other] = [await open(first), await open(second)];
  const older = readFileSync(file);
  await send(one, '!say Newer');
  for (const page of [one, other]) await expect.poll(() => conversation(page)).toMatch(/Newer\s[^]*Newer/);
  // Both must be on the disk before the old content is put back, or a late write could restore
  // them by chance.
  await expect.poll(() => readFileSync(file, 'utf8').match(/Newer/g)).toHaveLength(2);

  writeFileSync(file, older);
  await expect.poll(() => readFileSync(file, 'utf8').match(/Newer/g)).toHaveLength(2);
  await sleep(2000); // long enough for each instance to answer the other's write
  // If the instances kept answering each other's writes, the file would differ after two more
  // seconds.
  const written = readFileSync(file);
  await sleep(2000);
  expect(readFileSync(file).equals(written)).toBe(true);
  // A killed process cannot write anything on its way out. What it shows after the restart must
  // have been in the file before.
  await first.application.quit('SIGKILL');
  await first.restart();
  const texts = [await conversation(await open(first)), await conversation(other)];
  expect(texts.map((text) => text.match(/Newer/g)?.length)).toEqual([2, 2]);
});

test('a workspace whose drive is missing is reported, and its sessions appear when the drive returns', async () => {
  const { rootPath } = first.workspace;
  // The folder is moved while the application is closed, so the application has to start without
  // it.
  await first.application.quit();
  renameSync(rootPath, `${rootPath}-away`);
  await first.restart();
  const page = await started(await first.application.onlyPage());
  await expect.poll(() => page.locator('body').innerText()).toMatch(rootPath);
  // No restart follows: the running window must notice the folder's return by itself.
  renameSync(`${rootPath}-away`, rootPath);
  await row(page, ID).waitFor();
});

test('a workspace without its folder can be removed from the list, and its folder can be opened again later', async () => {
  const { rootPath } = first.workspace;
  await first.application.quit();
  renameSync(rootPath, `${rootPath}-away`);
  await first.restart();
  const page = await started(await first.application.onlyPage());
  const other = await started(await first.application.newPage(() => page.keyboard.press('Control+Shift+N')));
  const remove = { name: '一覧から外す' };
  await page.getByRole('button', remove).click();
  // The button in the dialog has the same name as the one that opened it, so it is searched inside
  // the dialog.
  await page.getByRole('alertdialog').getByRole('button', remove).click();
  // The second window showed the removed workspace too, so both must change to the one that is
  // left.
  for (const each of [page, other]) {
    const switcher = each.getByRole('button', { name: 'Select workspace' });
    await expect.poll(() => switcher.innerText()).toContain('プライベート');
  }

  renameSync(`${rootPath}-away`, rootPath);
  // The folder already contains a workspace. It must be taken over as it is, and the row of the
  // old session proves that.
  await page.evaluate((folder) => window.appBridge.createWorkspace(folder), rootPath);
  await openWorkspace(page, 'サンプル');
  await row(page, ID).waitFor();
});
