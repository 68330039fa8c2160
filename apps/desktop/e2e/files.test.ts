import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { RunningApplication } from './running-application.ts';

test('a first start makes a workspace, the next one finds it, and a damaged configuration is kept and told of', async () => {
  const first = await RunningApplication.start();
  await first.onlyPage(); // the browser answers before the files are made
  const { home } = first;
  const folder = join(home, '.tolvan-rudozivori');
  const config = () => JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8'));
  const made = config();
  expect(made.workspaces).toMatchObject([{ name: 'My Workspace', rootPath: '~/.zorva-agent/workspaces/my-workspace' }]);
  await first.quit('SIGKILL');

  const second = await RunningApplication.start(home);
  await second.onlyPage();
  expect(config()).toEqual(made);
  await second.quit('SIGKILL');

  writeFileSync(join(folder, 'config.json'), '{"workspaces": [{"id": ');
  const third = await RunningApplication.start(home);
  onTestFinished(() => third.stop());
  const [page] = await third.waitForPages(1);
  await page?.getByText('設定ファイルが壊れていたため、新しく作り直しました。').waitFor();
  const kept = readdirSync(folder).find((name) => name.startsWith('config.json.broken-'));
  await page?.getByText(join(folder, String(kept))).waitFor();
  expect(config().workspaces).toMatchObject([{ rootPath: '~/.zorva-agent/workspaces/my-workspace' }]);
});
