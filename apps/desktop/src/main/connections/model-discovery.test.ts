/*
 * Runs the discovery of models against a local fake provider and checks the list that ends up in
 * the stored connection. Set-up and connection tests go through the handlers' bridge, while
 * refreshes call the module directly. The provider and the temporary folder are shared by all
 * tests, so the check after each test also keeps one from disturbing the next.
 */
import { chmodSync, existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { createBackendFromConnection } from '@zorva-agent/shared/agent';
import { getLlmConnection, getModelId, updateLlmConnection } from '@zorva-agent/shared/config';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { afterAll, afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { asOutcome } from '../handlers/replies.ts';
import { startHandlers } from '../handlers/test-handlers.ts';
import { discoverModels, refreshModels, startCodexModelRefresh } from './model-discovery.ts';

const provider = await startFakeProvider({ apiKey: 'gho_good' });
const temporary = mkdtempSync(join(homedir(), 'tmp-'));
// Set before a test starts a runtime, since child processes get their environment at their start.
// The unique `TMPDIR` also serves as the mark by which `afterEach` finds processes left running.
Object.assign(process.env, {
  TMPDIR: temporary,
  COPILOT_API_URL: provider.url,
  COPILOT_DEBUG_GITHUB_API_URL: provider.url,
});

afterAll(() => provider.close());
afterEach(async () => {
  // The last test replaces `setTimeout`. Restoring it here works even if that test fails halfway.
  vi.useRealTimers();
  // Listing the models must leave no process and no file behind, and must not touch the user's own Codex folder.
  const leftovers = () => [...findProcessesWith(`TMPDIR=${temporary}`), ...readdirSync(temporary)];
  // Polls, because a process that has been told to end may still exist for a moment.
  await expect.poll(() => leftovers()).toEqual([]);
  expect(existsSync(join(homedir(), '.codex'))).toBe(false);
});

const idsOf = (slug: string) => getLlmConnection(slug)?.models?.map(getModelId);
const refresh = (slug: string) => asOutcome('Refresh', () => refreshModels(slug));

test('Copilot’s models are fetched at the set-up, the test and a refresh, and a failure keeps the old ones', async () => {
  const { bridge } = await startHandlers();
  expect(await bridge.setupLlmConnection({ slug: 'copilot' })).toEqual({ success: true });
  // The set-up accepts a connection without a credential, but `refreshModels` looks for a stored
  // sign-in before it asks Copilot.
  expect(await refresh('copilot')).toEqual({ success: false, error: 'Not authenticated' });
  expect(await bridge.setupLlmConnection({ slug: 'copilot', credential: 'gho_good' })).toEqual({ success: true });
  expect(getLlmConnection('copilot')?.models).toContainEqual(
    expect.objectContaining({ id: 'gpt-5', supportsThinking: true }),
  );
  expect(idsOf('copilot')).toContain(getLlmConnection('copilot')?.defaultModel);

  for (const renew of [bridge.testLlmConnection, refresh]) {
    // The list is emptied first, so `gpt-5` can come back only through a new fetch. The default
    // model is in the fetched list, so `storeModels` keeps it.
    updateLlmConnection('copilot', { models: [], defaultModel: 'gpt-5' });
    expect(await renew('copilot')).toEqual({ success: true });
    expect([idsOf('copilot'), getLlmConnection('copilot')?.defaultModel]).toEqual([
      expect.arrayContaining(['gpt-5']),
      'gpt-5',
    ]);
  }

  // With the bad token the request throws before `storeModels` is reached, which is why the
  // earlier list is still there below.
  expect(await bridge.setupLlmConnection({ slug: 'copilot', credential: 'gho_bad' })).toMatchObject({ success: false });
  expect(await bridge.testLlmConnection('copilot')).toMatchObject({
    error: expect.stringMatching(/^Failed to load Copilot models: /),
  });
  expect(idsOf('copilot')).toContain('gpt-5');
  const record = readFileSync(join(homedir(), '.zorva-agent', 'copilot-debug.log'), 'utf8');
  // Without the `m` flag, `^` matches only at the start of the file. The pattern therefore also
  // shows that each run replaces the record instead of adding to it.
  expect(record).toMatch(/^\[.*Z\] Starting Copilot client.*\n.*fetching models.*\n.*listModels FAILED: /);
  expect(record).not.toContain('gho_');
});

test('Codex models are fetched only for OpenAI’s own connections, also without a request', async () => {
  const { bridge, workspace } = await startHandlers();
  const own = { slug: 'codex-api-2', credential: 'key', baseUrl: provider.url, models: ['own'], defaultModel: 'own' };
  await bridge.setupLlmConnection(own);
  expect(await bridge.setupLlmConnection({ slug: 'codex-api', credential: 'key' })).toEqual({ success: true });
  const listed = expect.objectContaining({ provider: 'openai', supportsThinking: true });
  expect(getLlmConnection('codex-api')?.models).toContainEqual(listed);
  createBackendFromConnection('codex-api', { provider: 'openai', workspace }).dispose();

  // `gone` is not in the fetched list, so `storeModels` has to choose another default: the model
  // marked as default, or else the first one. Until then the empty list keeps the poll below
  // waiting.
  updateLlmConnection('codex-api', { models: [], defaultModel: 'gone' });
  onTestFinished(startCodexModelRefresh());
  await expect.poll(() => idsOf('codex-api')?.includes(getLlmConnection('codex-api')?.defaultModel ?? '')).toBe(true);
  // The refresh of the compatible endpoint succeeds without a fetch: its runtime has a discovery,
  // so `refreshModels` does not refuse, but `discoverModels` then skips it.
  expect([await refresh(own.slug), idsOf(own.slug)]).toEqual([{ success: true }, ['own']]);
});

test('a Codex program that does not answer is ended, and the models stay', async () => {
  const { bridge } = await startHandlers();
  await bridge.setupLlmConnection({ slug: 'codex-api', credential: 'key' });
  const started = join(homedir(), 'started');
  // Creates a file as a sign that it runs, then sleeps far longer than the discovery waits.
  const codexPath = writeFile(join(homedir(), 'slow-codex'), `#!/bin/sh\ntouch ${started}\nsleep 500\n`);
  chmodSync(codexPath, 0o755);
  updateLlmConnection('codex-api', { codexPath, models: ['kept'] });
  // Only `setTimeout` is faked. The loop below needs a real `setImmediate` to let the program
  // start.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const discovery = discoverModels('codex-api');
  // The clock may move only once the program runs. Otherwise the test would not show that a
  // running program is ended.
  while (!existsSync(started)) await new Promise((resolve) => setImmediate(resolve));
  vi.advanceTimersByTime(15_000);
  // Resolves although the program gave no answer, because a failed Codex fetch is logged and not
  // thrown. `afterEach` then checks that the process is gone.
  await discovery;
  expect(idsOf('codex-api')).toEqual(['kept']);
});
