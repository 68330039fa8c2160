/*
 * Checks a packed Linux release from its files to its own update, while local servers play the
 * update feed, the model provider, an API and the desktop. The setup unpacks the archive as an
 * older version and starts it through its launcher in a sample home. The tests then steer its
 * window, mostly through `window.appBridge`. Their order matters: the search needs the text that
 * the turns have stored, and the update test replaces the running process and finally quits it.
 */
import { execFile, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { startFakeProvider, type FakeProvider } from '@zorva-agent/fake-provider';
import { addSource, startApi } from '@zorva-agent/shared/sources/test-sources';
import { endProcessesWith, findProcessesWith } from '@zorva-agent/shared/utils';
import { getAppVersion } from '@zorva-agent/shared/version';
import { connectToBus, hasBusDaemon, startPrivateBus } from '@zorva-agent/shell/private-bus';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { hasTool } from '../scripts/packaging/steps.ts';
import { claude, codex, copilot } from '../src/main/sessions/backends/test-backends.ts';
import { releasePaths } from '../src/main/updates/release.ts';
import { startFeed, type TestFeed } from '../src/main/updates/test-releases.ts';
import { installAsOlder, OLDER_VERSION, packRelease } from './packed-release.ts';
import { configDir, RunningApplication } from './running-application.ts';
import { addOtherRuntimes, furnishHome, type SampleHome } from './sample-home.ts';
import { routeOf, started, storedSession } from './window-driver.ts';
import { wordDocument } from './word-document.ts';

// Packs the real release once, and runs it far from the repository. Each test continues where the previous one ended.

vi.setConfig({ hookTimeout: 600_000 });

/**
 * Packing also produces a `.deb` file, which `packRelease` deletes. So the tool is needed although
 * the tests install only the `.tar.gz`.
 */
const canPack = process.platform === 'linux' && hasTool('dpkg-deb');

describe.skipIf(!canPack)('the Linux release (needs dpkg-deb)', () => {
  // `afterAll` runs these from last to first, so the application ends before the servers that it
  // uses. They are registered during the setup, so a setup that fails halfway can still end what
  // it has started.
  const endings: (() => unknown)[] = [];
  /** The arguments with which the application has last called each method of the desktop, such as "Notify". */
  const desktopCalls = new Map<string, unknown[]>();
  let feed: TestFeed;
  let provider: FakeProvider;
  let sample: SampleHome;
  let installed: string;
  let launcher: string;
  let env: NodeJS.ProcessEnv;
  let filesAtFirst: string[];
  let application: RunningApplication;
  let page: Page;

  // Each item joins the modification time and the path. A file that is added, removed or rewritten
  // therefore changes the list.
  const listFiles = () =>
    readdirSync(installed, { recursive: true, encoding: 'utf8' }).map(
      (name) => `${statSync(join(installed, name)).mtimeMs} ${name}`,
    );
  const updateInfo = () => page.evaluate(() => window.appBridge.getUpdateInfo());
  // `env` replaces the environment of the test process instead of extending it. The promise
  // rejects if the program exits with a code other than 0, and the error carries that `code`.
  const launch = (args: string[], more?: NodeJS.ProcessEnv) =>
    promisify(execFile)(launcher, args, { env: { ...env, ...more } });

  beforeAll(async () => {
    feed = await startFeed();
    endings.push(feed.close);
    // The first test searches the release for two of these values: "built-in-id" has to be in it,
    // and "left-out-id" must not be.
    const variables = {
      TOLVAN_RELEASE_COMPRESSION: '1',
      SLACK_OAUTH_CLIENT_ID: 'built-in-id',
      APPLE_KEYCHAIN_PROFILE: 'left-out-id',
    };
    // The spaces and Japanese characters make a step fail that does not quote or encode the path
    // correctly.
    installed = join(feed.scratch, 'アプリ の フォルダ');
    launcher = releasePaths(installed).launcher;
    await installAsOlder(await packRelease(feed, variables), installed);
    // Hides the update until the update test renames the manifest back. `packRelease` reads the
    // manifest, so this has to come after it.
    renameSync(feed.manifestFile, `${feed.manifestFile}.later`);
    // The application has to work, and update itself, without writing to its own folder. The
    // ending restores the permission before the feed closes, because the folder lies in the feed's
    // scratch folder.
    execFileSync('chmod', ['-R', 'a-w', installed]);
    endings.push(() => execFileSync('chmod', ['-R', 'u+w', installed]));
    filesAtFirst = listFiles();

    provider = await startFakeProvider();
    // Gives the same answer to every request. The turns below expect it as the result of their
    // third tool.
    const api = await startApi((_, response) => response.end('Seven in stock'));
    endings.push(provider.close, api.close);
    sample = await furnishHome(provider.url);
    addSource(sample.workspace.rootPath, 'stock', { api: { baseUrl: api.url, authType: 'none' } });
    addOtherRuntimes(sample.home);
    // With a `PATH` that offers no Node, the release has to bring its own runtime. Without a bus
    // daemon, `disabled:` keeps the application away from the real desktop of this machine.
    env = {
      HOME: sample.home,
      TOLVAN_CONFIG_DIR: configDir(sample.home),
      PATH: pathWithoutNode(),
      NODE_PATH: '',
      XDG_CONFIG_HOME: '',
      DBUS_SESSION_BUS_ADDRESS: hasBusDaemon() ? await startDesktop() : 'disabled:',
      COPILOT_API_URL: provider.url,
      COPILOT_DEBUG_GITHUB_API_URL: provider.url,
    };
    application = await RunningApplication.start(sample.home, { launcher, env });
    // Also ends the updated application, which is not a child process of this test.
    endings.push(
      () => application.stop(),
      () => endProcessesWith(`HOME=${sample.home}`),
    );
    page = await started(await application.onlyPage());
  });

  afterAll(async () => {
    for (const end of endings.toReversed()) await end();
  });

  test('holds the licences and the sign-in settings, and nothing that is only for developers', () => {
    // Installed packages may contain source maps of their own, so `node_modules` is not searched.
    expect(filesAtFirst.filter((name) => !name.includes('node_modules') && /\.map$|playground/.test(name))).toEqual([]);
    // `grep` exits with 1 if it finds nothing, and `execFileSync` would throw. `|| true` turns
    // that into an empty result, which the check for "left-out-id" relies on.
    const find = (text: string) =>
      execFileSync('sh', ['-c', `grep -rl '${text}' *.js* chunks renderer || true`], {
        cwd: join(installed, 'app'),
        encoding: 'utf8',
      });
    expect(find('built-in-id')).not.toBe('');
    expect(find('left-out-id')).toBe('');
    const licences = ['programs.md', 'page-extras.md', 'pages.md'].map((name) =>
      readFileSync(join(installed, 'app/licenses', name), 'utf8'),
    );
    // `[^]*` also matches line breaks, so the headings have to appear in this order across the
    // three joined files.
    expect(licences.join()).toMatch(
      /## @anthropic-ai\/claude-agent-sdk[^]*## @openai\/codex[^]*## zod[^]*## elkjs[^]*## react-dom/,
    );
  });

  test.each([
    ['fake', claude],
    ['codex', codex],
    ['copilot', copilot],
  ] as const)('%s: a turn in Explore mode with judged commands, an API and a session tool', async (slug, backend) => {
    // The order matters, because the results are compared by position. Explore mode allows the
    // first command, which only reads, and refuses the second, which would create a file.
    const tools = [
      backend.command('ls src'),
      backend.command('touch made'),
      backend.api('stock', { method: 'GET', path: 'items' }),
      backend.mcp('session', 'mermaid_validate', { code: 'graph TD\nA --> B' }),
    ];
    const text = `Look around, ${slug}`;
    const results: string[] = [];
    // Keeps the prepared replies for this turn. A request that lacks the text or offers no tools
    // does not use them up.
    const isMeant = (turn: { userText: string; tools: string[] }) =>
      turn.userText.includes(text) && turn.tools.length > 0;
    provider.use({ when: isMeant, reply: [...tools.map((tool) => ({ tool })), { text: 'Seen it all.' }] });
    // All three connections get a credential that starts with `gho_`, because Copilot accepts only
    // GitHub's format.
    await page.evaluate((slug) => window.appBridge.setupLlmConnection({ slug, credential: 'gho_key' }), slug);
    const options = {
      name: slug,
      llmConnection: slug,
      workingDirectory: sample.project,
      enabledSourceSlugs: ['stock'],
    };
    const { id } = await page.evaluate(
      (options) => window.appBridge.createSession('sample', { ...options, permissionMode: 'safe' }),
      options,
    );
    await page.evaluate(([id = '', text = '']) => window.appBridge.sendMessage(id, text), [id, text]);
    // Round 1 is the request that brings back the result of `ls src`, and round 4 brings back that
    // of the diagram. The request that opens the turn has no result yet, so it is passed over.
    for (let round = 1; round <= tools.length; round++) {
      const { turn } = await provider.waitFor(({ turn }) => !!turn && isMeant(turn) && turn.round === round);
      results.push(String(turn?.toolResults));
    }
    // `\W+` covers any quotes, backslashes and colons between the two words, so both `"valid":
    // true` and an escaped form of it match.
    expect(results).toEqual(
      [/cart\.ts/, /Explore/, /Seven in stock/, /valid\W+true/].map((text) => expect.stringMatching(text)),
    );
    // The refusal must have had an effect: a message about Explore mode alone would not prove that
    // the command did not run.
    expect(existsSync(join(sample.project, 'made'))).toBe(false);
    await expect.poll(() => storedSession(page, id)).toMatchObject({ isProcessing: false });
  });

  test('searches, shows a thumbnail and reads a document', async () => {
    // This text is the final reply of the turns above, so the test cannot run on its own.
    await expect
      .poll(() => page.evaluate(() => window.appBridge.searchSessionContent('sample', 'Seen it all')))
      .not.toEqual([]);

    const [picture, document] = [join(sample.home, '写真.png'), join(sample.home, '見積.docx')];
    await sharp({ create: { width: 300, height: 300, channels: 3, background: 'teal' } }).toFile(picture);
    const width = await page.evaluate(async (path) => {
      // The whole path is encoded, including its slashes, and so forms a single segment of the
      // address. `decode` rejects if no image arrives, and a width of 64 instead of 300 shows that
      // the picture was scaled down.
      const image = Object.assign(new Image(), { src: `thumbnail://thumb/${encodeURIComponent(path)}` });
      return image.decode().then(() => image.naturalWidth);
    }, picture);
    expect(width).toBe(64);

    writeFileSync(document, wordDocument('三十万円'));
    const stored = await page.evaluate(async (path) => {
      const attachment = await window.appBridge.readFileAttachment(path);
      return attachment && window.appBridge.storeAttachment('cart', attachment);
    }, document);
    expect(readFileSync(stored?.markdownPath ?? '', 'utf8')).toContain('三十万円');
  });

  test.skipIf(!hasBusDaemon())(
    'has its tray, and tells the desktop why it cannot start (needs dbus-daemon)',
    async () => {
      await expect.poll(() => desktopCalls.has('RegisterStatusNotifierItem')).toBe(true);
      // A separate configuration folder keeps this start apart from the running application, which
      // would otherwise receive it, as it receives the link in the update test.
      const other = { TOLVAN_CONFIG_DIR: join(feed.scratch, 'other'), TOLVAN_BROWSER: '/nowhere' };
      await expect(launch([], other)).rejects.toMatchObject({ code: 1 });
      expect(desktopCalls.get('Notify')).toContain('/nowhere にブラウザがありません。');

      // The launcher is a file, so no folder can exist below it, and the start fails for a
      // different reason than before.
      const unusable = { TOLVAN_CONFIG_DIR: join(launcher, 'config') };
      await expect(launch([], unusable)).rejects.toMatchObject({ code: 1 });
      expect(desktopCalls.get('Notify')).toContainEqual(expect.stringContaining('起動できません。'));
    },
  );

  test('finds an update and installs it after "Restart", with the same window, login item and links', async () => {
    await page.evaluate(() => window.appBridge.setAutoLaunch(true));
    const route = await routeOf(page);
    // The handle refers to an array that stays in the page and grows with each report. The
    // listener is added before the update is offered, so the first percentages are not missed.
    const progress = await page.evaluateHandle(() => {
      const percents: number[] = [];
      window.appBridge.onUpdateDownloadProgress((percent) => percents.push(percent));
      return percents;
    });
    renameSync(`${feed.manifestFile}.later`, feed.manifestFile);
    const found = await page.evaluate(() => window.appBridge.checkForUpdates());
    expect(found).toMatchObject({
      currentVersion: OLDER_VERSION,
      latestVersion: getAppVersion(),
      downloadState: 'downloading',
    });
    const restart = page.getByRole('button', { name: 'Restart', exact: true });
    await restart.waitFor({ timeout: 240_000 });
    expect(await progress.jsonValue()).toEqual(expect.arrayContaining([1, 50, 100]));
    // Waits for the exit from before the click, because the process may end before the click is
    // answered. In that case the driver's error is expected.
    await Promise.all([once(application.process, 'exit'), restart.dispatchEvent('click').catch(unlessClosed)]);

    await application.lookAgain();
    // The old page ended with its process. `updateInfo` reads this variable at each call, so it
    // now asks the new version.
    page = await started(await application.onlyPage());
    await expect.poll(updateInfo).toMatchObject({
      currentVersion: getAppVersion(),
      latestVersion: getAppVersion(),
      available: false,
    });
    await expect.poll(() => routeOf(page)).toBe(route);
    const updates = join(configDir(sample.home), 'updates');
    expect(JSON.parse(readFileSync(join(updates, 'current.json'), 'utf8'))).toMatchObject({ isOnTrial: false });

    // Set again by the new version. The login item must still name the launcher of the
    // installation, not a path inside the downloaded update.
    await page.evaluate(() => window.appBridge.setAutoLaunch(true));
    expect(readFileSync(join(sample.home, '.config/autostart/tolvan-agents.desktop'), 'utf8')).toContain(
      `Exec="${launcher}"`,
    );
    // This second start has to end with code 0 after the running application has received the
    // link.
    await launch(['tolvanrudozivori://flagged']);
    await expect.poll(() => routeOf(page)).toMatch(/^flagged/);
    expect(listFiles()).toEqual(filesAtFirst);

    // `void` discards the promise, so the call does not wait for an answer from an application
    // that is quitting.
    await page.evaluate(() => void window.appBridge.menuQuit()).catch(unlessClosed);
    await expect.poll(() => findProcessesWith(`HOME=${sample.home}`)).toEqual([]);
  });

  /** Ignores the error of a page that closed before it could answer the driver. */
  function unlessClosed(error: Error): void {
    if (!/closed|destroyed/.test(error.message)) throw error;
  }

  function pathWithoutNode(): string {
    const folder = join(feed.scratch, 'bin');
    mkdirSync(folder);
    const places = ['/bin', '/usr/bin', ...(process.env.PATH ?? '').split(delimiter)].filter((place) =>
      existsSync(place),
    );
    // A `Map` keeps the last value for a key, so the reversal lets the earlier folders win. If
    // `sh` is in both `/bin` and `/usr/bin`, the link leads to `/bin/sh`.
    const programs = new Map(
      places.toReversed().flatMap((place) => readdirSync(place).map((name) => [name, join(place, name)])),
    );
    // Only the start of a name is compared, so `nodejs` is left out as well.
    for (const [name, file] of programs)
      if (!/^(node|npm|npx|bun|codex)/.test(name)) symlinkSync(file, join(folder, name));
    return folder;
  }

  /** Simulates the desktop's panel and notification service, which accept every call. */
  async function startDesktop(): Promise<string> {
    const { address, stop } = await startPrivateBus();
    // `connectToBus` is given no address, so this variable has to lead it to the private bus.
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
    const { connection, library, disconnect } = await connectToBus();
    // The endings run in reverse, so the connection closes before its bus stops.
    endings.push(stop, disconnect);
    connection.addMethodHandler((call) => {
      desktopCalls.set(call.member, call.body);
      // Each call gets the same answer, because a caller without one would keep waiting. Returning
      // `true` marks the call as handled.
      connection.send(library.Message.newMethodReturn(call, 'v', [new library.Variant('b', true)]));
      return true;
    });
    // The names are claimed after the handler is in place, so the first call to either service is
    // already recorded.
    for (const name of ['org.kde.StatusNotifierWatcher', 'org.freedesktop.Notifications'])
      await connection.requestName(name);
    return address;
  }
});
