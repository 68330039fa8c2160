/*
 * Times short conversations with two agents against a fake provider, each through the
 * application's backend and through the bare runtime. Both sides are reduced to a `Talk`, so that
 * `timeTalk` can drive either in the same way. Each conversation yields a short row of times,
 * `takeTurns` joins the rows into one flat list, and the main loop separates them again by
 * position. The provider has to start first, because the configuration contains its URL, and the
 * configuration has to be complete before an agent starts.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { CopilotClient } from '@github/copilot-sdk';
import { startFakeProvider } from '@zorva-agent/fake-provider';
import { configureSessionTools } from '@zorva-agent/session-tools-core';
import { createBackendFromConnection } from '@zorva-agent/shared/agent';
import { addLlmConnection, ensureConfigDir, saveConfig } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { setBundledAssetsRoot } from '@zorva-agent/shared/directories';
import { setToolProgramFolder } from '@zorva-agent/shared/mcp';
import { createSession } from '@zorva-agent/shared/sessions';
import { appFolder } from '../apps/desktop/scripts/build.ts';
import { findCodexAccess } from '../packages/shared/src/agent/codex/access.ts';
import { AppServerClient } from '../packages/shared/src/agent/codex/app-server-client.ts';
import { writeConfig } from '../packages/shared/src/agent/codex/home.ts';
import { threadSchema } from '../packages/shared/src/agent/codex/protocol.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

// Measures the speed of the Codex and Copilot agents and prints the figures as JSON. Compares each agent with its
// runtime alone, without the application's hooks, tool servers and prompt. Writes to the home folder, so the caller
// must set HOME to a temporary folder.

interface Talk {
  /** Resolves at the end of the turn. */
  say(text: string, onText: () => void): Promise<void>;
  end(): unknown;
}

/**
 * `takeTurns` runs one more round than this and drops the first, so each side starts six times and
 * keeps five rows.
 */
const ROUNDS = 5;
const COMMAND = '!tool shell_command {"command":"true"}';
const WITH_COMMAND = 'a turn with one command';
const provider = await startFakeProvider();
await prepareConfiguration();
const figures: Figure[] = [];
for (const [name, slug, startBare] of [
  ['Codex', 'codex', startCodex],
  ['Copilot', 'copilot', startCopilot],
] as const) {
  // The order must match the order in which `timeTalk` stores its times, because a time is
  // identified only by its position.
  const names = ['first text of a first message', 'first text of a later message'];
  if (slug === 'codex') names.push(WITH_COMMAND);
  const times = await takeTurns(ROUNDS, {
    ours: () => timeTalk(() => startAgent(slug), slug === 'codex'),
    bare: () => timeTalk(startBare, slug === 'codex'),
  });
  names.forEach((what, place) => {
    // Picks one column from the flat list. With three names, five sessions give 15 times, and
    // place 1 takes the indexes 1, 4, 7, 10 and 13. The median is then the third smallest of these
    // five.
    const pick = (all: number[]) => all.filter((_, index) => index % names.length === place);
    const median = percentile(50, { ours: pick(times.ours), bare: pick(times.bare) });
    const aim = what === WITH_COMMAND ? 1.5 : 1.2;
    figures.push({ name: `${name}: ${what}`, unit: 'ms', ...median, aim, basis: `median of ${ROUNDS} sessions` });
  });
}
console.log(JSON.stringify(figures));
// Ends the process explicitly, because the provider has not been closed and could keep it running.
process.exit();

async function prepareConfiguration(): Promise<void> {
  setBundledAssetsRoot(resolve(appFolder));
  setToolProgramFolder(resolve(appFolder, 'dist'));
  ensureConfigDir();
  saveConfig({ workspaces: [], activeWorkspaceId: null, activeSessionId: null });
  const compatible = { providerType: 'openai_compat', authType: 'none', baseUrl: provider.url } as const;
  addLlmConnection({ slug: 'codex', name: 'Codex', ...compatible, createdAt: 1 });
  addLlmConnection({ slug: 'copilot', name: 'Copilot', providerType: 'copilot', authType: 'oauth', createdAt: 1 });
  await getCredentialManager().setLlmOAuth('copilot', { accessToken: 'gho_any' });
  // `startCopilot` copies `process.env` for its runtime, so these addresses must be set before the
  // first start.
  Object.assign(process.env, { COPILOT_API_URL: provider.url, COPILOT_DEBUG_GITHUB_API_URL: provider.url });
}

/**
 * Returns the time to the first text of two messages and, with a command, the duration of a whole
 * third turn. The first time includes starting the agent, because the clock starts before `start`.
 * Both messages must produce text, since a missing time would shift the positions that the caller
 * relies on.
 */
async function timeTalk(start: () => Promise<Talk>, withCommand: boolean): Promise<number[]> {
  let begun = performance.now();
  const talk = await start();
  const times: number[] = [];
  for (const place of [0, 1]) {
    // `onText` is called for each piece of text, and `??=` keeps only the time of the first.
    await talk.say('Hello', () => (times[place] ??= performance.now() - begun));
    // Restarts the clock after the turn has ended, so that the rest of one answer does not count
    // towards the next time.
    begun = performance.now();
  }
  if (withCommand) {
    await talk.say(COMMAND, () => {});
    times.push(performance.now() - begun);
  }
  await talk.end();
  return times;
}

async function startAgent(slug: string): Promise<Talk> {
  const workspace = { id: 'w', name: 'W', rootPath: homedir(), createdAt: 1 };
  const session = { ...(await createSession(homedir())), permissionMode: 'allow-all' } as const;
  const tools = configureSessionTools({
    sessionId: session.id,
    workspacePath: homedir(),
    workspaceId: 'w',
    agentSlug: null,
  });
  const agent = createBackendFromConnection(slug, { provider: 'openai', workspace, session, ...tools });
  return {
    async say(text, onText) {
      // Reads the events to the end even after the first text, because `say` must not resolve
      // before the turn is over.
      for await (const { type } of agent.chat(text)) if (type === 'text_delta') onText();
    },
    end: () => agent.destroy(),
  };
}

async function startCodex(): Promise<Talk> {
  const home = mkdtempSync(join(homedir(), 'codex-'));
  const place = { home, cwd: home, env: { PATH: process.env.PATH ?? '', HOME: homedir(), CODEX_HOME: home } };
  const access = await findCodexAccess('codex');
  await writeConfig(place, access);
  // The client receives its notification handler once, but each turn needs its own. The handler
  // below therefore looks up `hear` at each call, and `say` replaces it.
  let hear = (_method: string) => {};
  const client = new AppServerClient({
    ...place,
    program: access.program,
    onNotification: (method) => hear(method),
    onRequest: async () => undefined,
  });
  // The app server expects `initialize` before any other request.
  await client.request('initialize', { clientInfo: { name: 'bare', version: '0' } });
  const thread = { model: 'gpt-5.3-codex', approvalPolicy: 'never', sandbox: 'danger-full-access' };
  const threadId = threadSchema.parse(await client.request('thread/start', thread)).thread.id;
  return {
    say: (text, onText) =>
      new Promise((done, fail) => {
        // Is set before the request is sent, so that no early notification is missed. The turn
        // ends with the `turn/completed` notification, not with the answer to `turn/start`, which
        // matters only if it fails.
        hear = (method) => {
          if (method === 'item/agentMessage/delta') onText();
          if (method === 'turn/completed') done();
        };
        client.request('turn/start', { threadId, input: [{ type: 'text', text, text_elements: [] }] }).catch(fail);
      }),
    end: () => client.kill(),
  };
}

async function startCopilot(): Promise<Talk> {
  const home = mkdtempSync(join(homedir(), 'copilot-'));
  const env = { ...process.env, COPILOT_GITHUB_TOKEN: 'gho_any' };
  const client = new CopilotClient({ workingDirectory: home, baseDirectory: home, logLevel: 'error', env });
  const session = await client.createSession({ model: 'gpt-5', streaming: true });
  return {
    async say(prompt, onText) {
      const unsubscribe = session.on('assistant.message_delta', onText);
      await session.sendAndWait({ prompt });
      // Without this, the callback of an earlier message would also run during later ones.
      unsubscribe();
    },
    end: () => client.forceStop(),
  };
}
