import { join } from 'node:path';
import type { CopilotClient } from '@github/copilot-sdk';
import { reasonOf } from '@zorva-agent/core/utils';
import { SignInError, type Person, type RuntimeSignIn } from '../../auth/index.ts';
import { atomicWriteFileSync } from '../../utils/index.ts';
import { connectionLost } from '../kept-runtime/failure.ts';
import { withSignInRuntime } from '../kept-runtime/sign-in.ts';
import type { RuntimePlace } from '../kept-runtime/types.ts';
import { deferred } from '../kept-runtime/waiting.ts';
import { LOCKED } from './copilot-gate.ts';
import { whileAlive } from './while-alive.ts';

/** Signs in to GitHub. The token does not expire. */
export const copilotSignIn: RuntimeSignIn = {
  signIn: ({ open }, signal) => withSignInRuntime(startRuntime, (runtime) => runtime.signIn(open), signal),
};

function startRuntime(place: RuntimePlace) {
  const started = startClient(place);
  const life = deferred<never>();
  return {
    async signIn(open: Person['open']) {
      const client = await Promise.race([life.promise, started]);
      return whileAlive(client, life, signIn(client, open));
    },
    async kill() {
      life.reject(connectionLost('Copilot'));
      // Waits for the start, because the SDK starts the process after a delay. Before that, there is nothing to stop.
      const client = await started.catch(() => undefined);
      await client?.forceStop();
    },
  };
}

async function startClient({ home, env }: RuntimePlace): Promise<CopilotClient> {
  // Stores the token in a file. Otherwise the runtime stores it in the system's keychain, or loses it if there is none.
  atomicWriteFileSync(join(home, 'settings.json'), JSON.stringify({ storeTokenPlaintext: true }));
  const { CopilotClient } = await import('@github/copilot-sdk');
  const client = new CopilotClient({
    workingDirectory: home,
    baseDirectory: home,
    logLevel: 'none',
    env: { ...env, COPILOT_DISABLE_KEYTAR: '1', COPILOT_CACHE_HOME: home },
  });
  await client.start();
  return client;
}

async function signIn(client: CopilotClient, open: Person['open']) {
  const { login, flowId, url } = await begin(client);
  await open(url);
  let step = await login.advance({ flowId });
  while (step.kind !== 'completed' && step.kind !== 'error') step = await login.advance({ flowId });
  if (step.kind === 'error') throw new Error(step.message);
  // Takes only the account of this sign-in. The list may also contain the account of GitHub's own command-line tool.
  const users = await client.rpc.account.getAllUsers();
  const accessToken = users.find(({ authInfo }) => authInfo.type === 'user')?.token;
  if (!accessToken) throw new Error(`Copilot has kept no token: ${step.result.status}`);
  return { accessToken };
}

/** These calls are experimental in the SDK, so another version may lack them. */
async function begin(client: CopilotClient) {
  try {
    // The sign-in needs a session, but the session needs no account.
    const { login } = (await client.createSession(LOCKED)).rpc.accounts;
    const { flowId, step } = await login.begin({ kind: 'githubDotCom' });
    if (step.kind !== 'open-url') throw new Error(`Unexpected step: ${step.kind}`);
    return { login, flowId, url: step.url };
  } catch (error) {
    throw new SignInError('unsupported', reasonOf(error));
  }
}
