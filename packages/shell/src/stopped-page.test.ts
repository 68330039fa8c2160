import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { createServer } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { eventually } from '@zorva-agent/shared/utils/test-waiting';
import { expect, onTestFinished, test } from 'vitest';
import { TestApplication } from './test-application.ts';

const files: Record<string, [type: string, content: string]> = {
  '/index.html': ['text/html', '<title>Page</title><script type="module" src="app.js"></script><img src="a.png">'],
  '/app.js': ['text/javascript', 'document.title = "Has run"'],
  '/a.png': ['image/png', ''],
};

/** Serves the pages like a development server, but never answers a request for the file `missing`. */
async function serveAllBut(missing: string) {
  const asked = new Set<string | undefined>();
  const server = createServer(({ url = '' }, response) => {
    asked.add(url);
    const [type, content] = files[url] ?? ['text/plain', ''];
    if (url !== missing) response.setHeader('content-type', type).end(content);
  });
  await once(server.listen(0), 'listening');
  onTestFinished(() => server.closeAllConnections());
  onTestFinished(() => void server.close());
  const address = server.address();
  return { asked, url: `http://localhost:${typeof address === 'object' && address?.port}/` };
}

test('a page also loads if Escape has stopped the blank page before it', async () => {
  // The server sends the blank page only after it has read this file. A named pipe makes it wait.
  const appearanceScript = join(mkdtempSync(join(homedir(), 'slow-')), 'appearance.js');
  execFileSync('mkfifo', [appearanceScript]);
  const application = await TestApplication.start({ appearanceScript });
  onTestFinished(() => application.end());
  const driver = await (await application.browser()).newBrowserCDPSession();
  application.shell.open({ page: 'index.html' });
  const pipe = await open(appearanceScript, 'w'); // resolves when the server begins to read
  onTestFinished(() => pipe.close());
  // The driver has no object for a page that has not loaded yet, so the command is sent through the browser.
  const { targetInfos } = await driver.send('Target.getTargets');
  const targetId = targetInfos.find(({ type }) => type === 'page')?.targetId ?? '';
  const { sessionId } = await driver.send('Target.attachToTarget', { targetId, flatten: false });
  const message = JSON.stringify({ id: 1, method: 'Page.stopLoading' });
  await driver.send('Target.sendMessageToTarget', { sessionId, message });
  await eventually(() => expect(application.newPages).toHaveLength(1));
});

test.each([
  ['whose scripts are on their way', '/app.js', ['It was stopped before its scripts ran']],
  ['that lacks only a picture', '/a.png', []],
])('Escape stops a page %s', async (_, missing, expected) => {
  const { asked, url } = await serveAllBut(missing);
  const application = await TestApplication.start({ devServer: url });
  onTestFinished(() => application.end());
  // Connected before the page opens, because connecting fails while a page is loading.
  const browser = await application.browser();
  const failures: string[] = [];
  application.shell.open({ page: 'index.html' }).on('load-failed', (reason) => failures.push(reason));
  await eventually(() => expect(asked).toContain(missing));
  const page = await eventually(() => {
    const [first] = browser.contexts().flatMap((context) => context.pages());
    if (!first) throw new Error('There is no page');
    return first;
  });
  if (expected.length === 0) await eventually(async () => expect(await page.title()).toBe('Has run'));
  const session = await page.context().newCDPSession(page);
  await session.send('Page.enable');
  const stopped = new Promise((resolve) => session.on('Page.frameStoppedLoading', resolve));
  await session.send('Page.stopLoading');
  await stopped;
  // The browser reports events in order. Once it has answered this call, the shell has also received the event that the
  // page stopped.
  await application.shell.keepAwake(false);
  await eventually(() => expect(failures).toEqual(expected));
});
