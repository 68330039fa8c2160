/*
 * Checks unsent drafts against the files below `CONFIG_DIR`. The tests change drafts through one
 * `Drafts` and compare the folder and the stored texts with what should be left. To show that
 * something has reached the disk, a second instance with empty memory reads it back. The folder is
 * deleted after each test, so no draft passes from one test to the next.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getAllSessionDrafts } from '@zorva-agent/shared/config';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { afterEach, expect, test, vi } from 'vitest';
import { Drafts } from './drafts.ts';

const folder = join(CONFIG_DIR, 'drafts');
const attachment = (id: string) => ({
  id,
  type: 'text' as const,
  path: id,
  name: id,
  mimeType: '',
  size: 1,
  text: `${id}!`,
});

/** Creates what the next start of the application finds. */
const afterRestart = () => new Drafts();
const idsOf = async (drafts: Drafts, sessionId = 'a') =>
  (await drafts.getAttachments(sessionId)).map((file) => Object(file).id);

afterEach(() => {
  vi.useRealTimers();
  rmSync(CONFIG_DIR, { recursive: true, force: true });
});

test('attachments stay until they are removed or sent, and leave nothing behind', async () => {
  const drafts = new Drafts();
  // Added as 2, 1, 3, but read as 1, 2, 3, because `getAttachments` sorts by file path.
  await Promise.all(['2', '1', '3'].map((id) => drafts.addAttachment('a', attachment(id))));
  await drafts.setText('a', 'Look');
  expect(await afterRestart().getAttachments('a')).toEqual(['1', '2', '3'].map(attachment));

  drafts.removeAttachments('a', ['2']);
  // Reading removes the temporary file. The damaged `4.json` is only left out of the result, and
  // its file stays until its id is removed.
  writeFileSync(join(folder, 'a', '1.json.abc.tmp'), 'from a killed write');
  writeFileSync(join(folder, 'a', '4.json'), '{"damaged');
  expect(await idsOf(afterRestart())).toEqual(['1', '3']);
  expect(readdirSync(join(folder, 'a'))).toEqual(['1.json', '3.json', '4.json']);

  drafts.forgetSent('a', 'Look', ['1', '3', '4']);
  await drafts.save();
  expect([existsSync(join(folder, 'a')), getAllSessionDrafts()]).toEqual([false, {}]);

  // The attachment is in memory at once, but its write starts only after the current code has run.
  // The removal therefore comes first, and the write finds nothing to do.
  const adding = drafts.addAttachment('a', attachment('5'));
  drafts.removeAttachments('a', ['5']);
  await adding;
  expect([await idsOf(drafts), readdirSync(folder)]).toEqual([[], []]);
});

test('what cannot be written is reported once, shown again, and written later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const drafts = new Drafts();
  const failures: string[] = [];
  drafts.onFailure = (sessionId) => failures.push(sessionId);
  rmSync(CONFIG_DIR, { recursive: true, force: true });
  // With a file in place of the folder, all four saves below fail, but only the first failure is
  // reported.
  writeFileSync(CONFIG_DIR, 'No folder can be created here');
  for (const text of ['Long', 'Long thought']) await drafts.setText('a', text);
  await drafts.addAttachment('a', attachment('1'));
  expect([await drafts.save(), failures]).toEqual([false, ['a']]);
  expect([drafts.getTexts(), await idsOf(drafts)]).toEqual([{ a: 'Long thought' }, ['1']]);

  rmSync(CONFIG_DIR);
  mkdirSync(CONFIG_DIR);
  // Fires the retry, which is due 5000 ms after the last failure. The save below waits behind it.
  vi.advanceTimersByTime(5000);
  expect(await drafts.save()).toBe(true);
  expect([getAllSessionDrafts(), await idsOf(afterRestart())]).toEqual([{ a: 'Long thought' }, ['1']]);
});

test('the draft of a deleted session is deleted, and does not come back with a late change', async () => {
  const drafts = new Drafts();
  for (const id of ['a', 'b']) {
    await drafts.setText(id, 'Unsent');
    await drafts.addAttachment(id, attachment('1'));
  }
  // Empties the stored text before the session counts as deleted. After that, `setText` and
  // `addAttachment` ignore it.
  drafts.forgetSession('a');
  await drafts.setText('a', 'Late');
  await drafts.addAttachment('a', attachment('2'));
  expect([getAllSessionDrafts(), readdirSync(folder)]).toEqual([{ b: 'Unsent' }, ['b']]);
});
