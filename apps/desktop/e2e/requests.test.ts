/*
 * Calls the functions of `window.appBridge` in a page of the built application, while a fake
 * provider plays the part of the model. `ask` carries a request into the page, brings the answer
 * back and keeps it in `answers`, which the last test searches for the key. The tests share one
 * application, page and workspace, and they depend on their order: the first one sets up the
 * connection, and later ones count the named sessions created so far.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startFakeProvider, type FakeProvider } from '@zorva-agent/fake-provider';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppBridge } from '../src/shared/app-bridge.ts';
import { configDir, RunningApplication } from './running-application.ts';
import { wordDocument } from './word-document.ts';

// Tests the requests of a page through `appBridge`, starting with an empty home folder. Each test continues where the
// previous one ended.

const KEY = 'a-key-of-no-known-form';

let provider: FakeProvider;
let application: RunningApplication;
let page: Page;
let workspaceId: string;

/** All answers that the page has received from the main process. */
const answers: unknown[] = [];

type Request = Exclude<keyof AppBridge, `on${string}`>;

/**
 * The name and the arguments are serialised on their way into the page, so they must be plain
 * data. If the request fails there, the returned promise rejects with its message, on which the
 * checks for failures rely.
 */
async function ask<Name extends Request>(name: Name, ...args: Parameters<AppBridge[Name]>) {
  const answer = await page.evaluate(([name, args]) => Reflect.apply(window.appBridge[name], null, args), [
    name,
    args,
  ] as [Request, unknown[]]);
  // Reached only if the request succeeds, so the messages of failed requests are not recorded.
  answers.push(answer);
  return answer as Awaited<ReturnType<AppBridge[Name]>>;
}

/**
 * Expects that the setup is still incomplete when it starts. It can therefore run in the first
 * test and again after signing out, but not twice in a row.
 */
async function setUpConnection() {
  const setup = {
    slug: 'anthropic-api',
    credential: KEY,
    baseUrl: provider.url,
    models: ['model'],
    defaultModel: 'model',
  };
  expect(await ask('getSetupNeeds')).toMatchObject({ isFullyConfigured: false });
  expect(await ask('testApiConnection', KEY, provider.url, setup.models)).toEqual({ success: true });
  expect(await ask('setupLlmConnection', setup)).toEqual({ success: true });
  expect(await ask('getSetupNeeds')).toMatchObject({ isFullyConfigured: true });
}

/** Ignores sessions without a name, because the page itself may create one. */
const namedSessions = async () => (await ask('getSessions')).filter(({ name }) => name);

const textsOf = async (sessionId: string) =>
  (await ask('getSessionMessages', sessionId))?.messages.map(({ content }) => content);

beforeAll(async () => {
  provider = await startFakeProvider({ apiKey: KEY });
  application = await RunningApplication.start();
  page = await application.onlyPage();
  await page.waitForLoadState();
  workspaceId = (await ask('getWindowWorkspace')) ?? '';
});

afterAll(async () => {
  await application.stop();
  await provider.close();
});

test('a photograph and a document reach the model, and its answer is found by search', async () => {
  await setUpConnection();
  provider.use({ when: 'What is this?', reply: { text: 'A "quote" for C:\\new, 見積です' } });
  const { id } = await ask('createSession', workspaceId, { name: 'Attachments' });
  const sent = [];
  const stored = [];
  for (const path of [await writePhotograph(), writeDocument('三十万円')]) {
    const attachment = await ask('readFileAttachment', path);
    if (!attachment) throw new Error(`${path} was not read`);
    const copy = await ask('storeAttachment', id, attachment);
    const { storedPath, markdownPath, resizedBase64 = attachment.base64 } = copy;
    // The paths come from the stored copy. Without a resized image, the data goes out as it was
    // read.
    sent.push({ ...attachment, base64: resizedBase64, storedPath, markdownPath });
    stored.push(copy);
  }
  await ask('sendMessage', id, 'What is this?', sent, stored);

  const { body } = await provider.waitFor(({ turn }) => turn?.userText.includes('What is this?'));
  const request = JSON.stringify(body);
  // Takes the first `data` field of the request, which belongs to the photograph because that is
  // sent first.
  const shown = sharp(Buffer.from(/"data":"([^"]+)"/.exec(request)?.[1] ?? '', 'base64'));
  // Upright, the photograph measures 1500 × 3000. At a height of 1568, its width is 1500 × 1568 /
  // 3000 = 784. If the orientation were ignored, the width would be the larger number.
  expect(await shown.metadata()).toMatchObject({ format: 'jpeg', width: 784, height: 1568 });
  const { markdownPath = '' } = stored[1] ?? {};
  expect(request).toContain(markdownPath);
  expect(readFileSync(markdownPath, 'utf8')).toContain('三十万円');

  // Polled, because the request seen above is sent before its answer can be stored. The quotation
  // marks and the backslash must be searched for as ordinary characters.
  await expect
    .poll(() => ask('searchSessionContent', workspaceId, '"quote" for C:\\new'))
    .toMatchObject([{ sessionId: id, matches: [{ snippet: 'A "quote" for C:\\new, 見積です' }] }]);
});

test('a page shows thumbnails', async () => {
  // Resolves to null if the image cannot be decoded, so that a failure is a value to compare
  // instead of an error.
  const widthOf = (path: string) =>
    page.evaluate(async (path) => {
      const image = Object.assign(new Image(), { src: `thumbnail://thumb/${encodeURIComponent(path)}` });
      return image.decode().then(
        () => image.naturalWidth,
        () => null,
      );
    }, path);
  expect(await widthOf(await writePhotograph())).toBe(64);
  expect(await widthOf(join(application.home, 'missing.png'))).toBeNull();
});

test('a forbidden path, a damaged image and an invalid argument make only that call fail, and store nothing', async () => {
  const { id, sessionFolderPath = '' } = await ask('createSession', workspaceId, { name: 'Failures' });
  // The four base64 characters decode to three bytes, which agrees with `size`, but they are no
  // PNG image.
  const damaged = {
    type: 'image',
    path: 'a.png',
    name: 'a.png',
    mimeType: 'image/png',
    size: 3,
    base64: 'AAAA',
  } as const;
  await expect(ask('readFile', '/etc/hosts')).rejects.toThrow('outside allowed directories');
  await expect(ask('storeAttachment', id, damaged)).rejects.toThrow('Failed to store attachment: 画像が壊れている');
  const empty = await ask('readFileAttachment', writeDocument(''));
  // If the document had not been read, `damaged` would be stored instead and fail with a different
  // message, so this also checks that reading an empty document succeeds.
  await expect(ask('storeAttachment', id, empty ?? damaged)).rejects.toThrow('Conversion returned empty result');
  // `as never` gets the wrong type past the compiler, so that the check at run time has to reject
  // it.
  await expect(ask('setSendMessageKey', 7 as never)).rejects.toThrow('Invalid option');
  await expect(ask('createSession', workspaceId, { name: 'Wrong', labels: 'bug' as never })).rejects.toThrow('labels');
  expect(readdirSync(join(sessionFolderPath, 'attachments'))).toEqual([]);
  // The setting is unchanged, and the two sessions are "Attachments" and "Failures". "Wrong" was
  // not created.
  expect([await ask('getSendMessageKey'), (await namedSessions()).length]).toEqual(['enter', 2]);
});

test('signing out ends all turns and deletes the keys, but keeps the sessions, and a connection can be set up again', async () => {
  const agent = join(configDir(application.home), 'workspaces', workspaceId, 'agents');
  // Created here so that the check after signing out can tell whether the folder was kept.
  mkdirSync(agent, { recursive: true });
  const { id } = await ask('createSession', workspaceId, { name: 'Interrupted' });
  await ask('sendMessage', id, '!hang');
  const hanging = await provider.waitFor(({ turn }) => turn?.userText.includes('!hang'));

  // Starts waiting for the load event before signing out, so that a quick reload is not missed.
  // `void` drops the promise of `logout`, because the page that would receive its result is
  // replaced.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => void window.appBridge.logout())]);
  await expect.poll(() => hanging.state).toBe('client-gone');
  const [workspace] = await ask('getWorkspaces');
  expect(await ask('getWindowWorkspace')).toBe(workspace?.id);
  // The three sessions are "Attachments", "Failures" and "Interrupted". An array must match in
  // length too, so a lost session would fail here.
  expect(await namedSessions()).toMatchObject(Array(3).fill({ workspaceId: workspace?.id, isProcessing: false }));
  expect([await ask('listLlmConnections'), existsSync(agent)]).toEqual([[], true]);

  await setUpConnection();
  await ask('sendMessage', id, '!say back again');
  await expect.poll(() => textsOf(id)).toContain('back again');
});

test('the key is in no answer, configuration or log', async () => {
  // Called only for their answers, which `ask` records for the search below.
  await Promise.all([ask('listLlmConnectionsWithStatus'), ask('getAuthState'), ask('getCredentialHealth')]);
  const files = ['config.json', 'logs/main.log'].map((name) =>
    readFileSync(join(configDir(application.home), name), 'utf8'),
  );
  // The key has no characters that JSON escapes, so it would appear unchanged in this text.
  expect(JSON.stringify([answers, files])).not.toContain(KEY);
});

/** Creates a photo as a camera stores an upright one: on its side, with its orientation in the metadata. */
async function writePhotograph(): Promise<string> {
  const path = join(application.home, '写真.jpg');
  await sharp({ create: { width: 3000, height: 1500, channels: 3, background: 'teal' } })
    .withMetadata({ orientation: 6 })
    .toFile(path);
  return path;
}

function writeDocument(text: string): string {
  // The name has 80 characters of three bytes each in UTF-8, with the extension 245 bytes. That is
  // just below the 255 bytes that common file systems allow, so a longer prefix or suffix on a
  // stored copy would not fit.
  const path = join(application.home, `${'見積'.repeat(40)}.docx`);
  writeFileSync(path, wordDocument(text));
  return path;
}
