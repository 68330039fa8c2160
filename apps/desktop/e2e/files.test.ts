import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { configDir, openRoute, RunningApplication } from './running-application.ts';
import { startSample } from './sample-home.ts';

test('the first start creates a workspace, the next one finds it, and a damaged configuration is kept and reported', async () => {
  const first = await RunningApplication.start();
  await first.onlyPage(); // Waits for the page, because the files may be missing until it has loaded.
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

test('errors in hand-edited files do not affect valid entries, and a damaged configuration works again after its repair', async () => {
  const sample = await startSample({
    prepare({ home, write }) {
      const label = { id: 'parent', name: '親', color: null, autoRules: null };
      const child = { id: 'child', name: '子', children: null };
      write('labels/config.json', { labels: [null, { ...label, children: [child, 5] }] });
      write('statuses/config.json', { statuses: [{ id: 'mine', label: '自分の', color: null, order: null }, 'text'] });
      write('views.json', { views: [{ id: 'all', name: '全部', expression: 'true', color: null }, null] });
      // Changes the default connection to one that needs no credential.
      const config = JSON.parse(readFileSync(join(configDir(home), 'config.json'), 'utf8'));
      Object.assign(config.llmConnections[0], { providerType: 'openai_compat', authType: 'none' });
      writeFileSync(join(configDir(home), 'config.json'), JSON.stringify(config));
    },
  });
  onTestFinished(() => sample.stop());
  const page = await sample.application.onlyPage();
  const row = (id: string) => page.locator(`[data-row-id="nav:${id}"]`);
  await openRoute(page, 'label/child');
  for (const id of ['labels', 'views']) await row(id).press('ArrowRight');
  for (const id of ['label:parent', 'view:all', 'state:mine', 'state:todo']) await row(id).waitFor();

  const file = join(configDir(sample.home), 'config.json');
  const whole = readFileSync(file, 'utf8');
  writeFileSync(file, '{ "half');
  await page.reload();
  await page.getByRole('alert').getByText(file).waitFor();
  writeFileSync(file, whole);
  await row('labels').waitFor();
});
