/*
 * Times the first text of an answer through our agent and through the bare runtime, then counts
 * how fast recorded messages become events. One fake provider answers both sides, so no real
 * network or model affects the figures. The configuration has to be written before the first
 * measurement, and the script runs from top to bottom once when it is started.
 */
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { query, type SDKMessage } from '@anthropic-ai/claude-agent-sdk';
import type { AgentEvent } from '@zorva-agent/core';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { createBackend, setInterceptorPath } from '@zorva-agent/shared/agent';
import { ClaudeEventAdapter } from '@zorva-agent/shared/agent/backend/events';
import { addLlmConnection, ensureConfigDir, saveConfig } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { setBundledAssetsRoot } from '@zorva-agent/shared/directories';
import { createSession } from '@zorva-agent/shared/sessions';
import { appFolder } from '../apps/desktop/scripts/build.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

// Measures the speed of the Claude agent and prints the figures as JSON. Writes to the home folder, so the caller must
// set HOME to a temporary folder.

const provider = await startFakeProvider();
const apiKey = 'any key';
await prepareConfiguration();
/**
 * The two sides take turns, so that a slow spell of the computer doesn't fall on one side alone.
 */
const firstTexts = await takeTurns(9, { ours: timeAgent, bare: timeRuntime });
const figures: Figure[] = [
  { name: 'first text of an answer', unit: 'ms', ...percentile(50, firstTexts), basis: 'median of 9 messages' },
  { name: 'messages made into events', unit: '/s', ours: await countAdapted(), basis: '10,000 pieces of text' },
];
console.log(JSON.stringify(figures));
// Ends the process explicitly, because the provider is not closed in this script.
process.exit();

async function prepareConfiguration(): Promise<void> {
  setBundledAssetsRoot(resolve(appFolder));
  setInterceptorPath(resolve(appFolder, 'dist/interceptor.js'));
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const kind = { providerType: 'anthropic_compat', authType: 'api_key_with_endpoint' } as const;
  addLlmConnection({ slug: 'fake', name: 'Fake', ...kind, baseUrl: provider.url, createdAt: 1 });
  // Stored under the slug of the connection added above, which links the key to it.
  await getCredentialManager().setLlmApiKey('fake', apiKey);
}

async function timeAgent(): Promise<number> {
  const workspace = { id: 'w', name: 'W', rootPath: homedir(), createdAt: 1 };
  const agent = createBackend({ provider: 'anthropic', workspace, session: await createSession(homedir()) });
  // The session and the backend exist before the clock starts, so the figure leaves out their
  // creation.
  const time = await timeUntil(agent.chat('Hello'), ({ type }: AgentEvent) => type === 'text_delta');
  agent.destroy();
  return time;
}

/**
 * Matches raw stream events, which the runtime delivers only because `startRuntime` sets
 * `includePartialMessages`.
 */
function timeRuntime(): Promise<number> {
  return timeUntil(
    startRuntime('Hello'),
    (message) => message.type === 'stream_event' && message.event.type === 'content_block_delta',
  );
}

/**
 * Returns the time until the first text. Reads the answer to its end, so that the rest does not disturb the next
 * measurement.
 */
async function timeUntil<Item>(items: AsyncIterable<Item>, isFirstText: (item: Item) => boolean): Promise<number> {
  const start = performance.now();
  // NaN means that no text has come yet. The check in the loop keeps the first time from being
  // overwritten, and an answer without text gives NaN and not a misleading 0.
  let time = Number.NaN;
  for await (const item of items) if (Number.isNaN(time) && isFirstText(item)) time = performance.now() - start;
  return time;
}

function startRuntime(prompt: string): AsyncIterable<SDKMessage> {
  return query({
    prompt,
    options: {
      cwd: homedir(),
      env: {
        ANTHROPIC_BASE_URL: provider.url,
        ANTHROPIC_API_KEY: apiKey,
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
      includePartialMessages: true,
      settingSources: [],
      // Uses the installed bun in place of the command that the SDK proposes. The path is relative
      // to the working directory, so start the benchmark in the folder that holds `node_modules`.
      spawnClaudeCodeProcess: ({ args, cwd, env, signal }) =>
        spawn(resolve('node_modules/.bin/bun'), args, { cwd, env, signal }),
    },
  });
}

async function countAdapted(): Promise<number> {
  provider.use({ when: 'Much', reply: { text: 'Some words and 文字. '.repeat(10_000), pieces: 10_000 } });
  const messages: SDKMessage[] = [];
  // Collects the whole answer before the clock starts, so that only the adapter is timed and not
  // the runtime or the provider.
  for await (const message of startRuntime('Much')) messages.push(message);
  const start = performance.now();
  const adapter = new ClaudeEventAdapter({
    sessionDir: homedir(),
    mapSDKError: ({ text }) => {
      throw new Error(text);
    },
  });
  for (const message of messages) adapter.adapt(message);
  // Converts messages per millisecond to messages per second: 10,000 messages in 50 ms give
  // 200,000.
  return (messages.length / (performance.now() - start)) * 1000;
}
