import { rmSync } from 'node:fs';
import * as auth from '@zorva-agent/shared/auth';
import { getAuthState, getSetupNeeds, storeOAuthTokens } from '@zorva-agent/shared/auth-state';
import {
  ensureUsableConfig,
  getActiveWorkspace,
  getConfigPath,
  getLlmConnection,
  getPreferredLlmConnections,
  updateLlmConnection,
} from '@zorva-agent/shared/config';
import { getCredentialManager, type LlmOAuthCredentials } from '@zorva-agent/shared/credentials';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { BridgePage } from '../bridge.ts';
import { taking, text } from './arguments.ts';
import { asOutcome, ipcLog } from './replies.ts';
import type { Handlers, Services } from './types.ts';

// Handles the requests for signing in. The tokens are stored in the credential store and never sent to a page. A page
// only learns whether the sign-in has succeeded.

export function signInHandlers({ sessions, windows }: Services) {
  const credentials = getCredentialManager();
  // Aborted when the user cancels the sign-in. Tokens that arrive after that are not stored.
  let claudeSignIn = new AbortController();

  // Stores the tokens for the connection with this slug. The connection may not exist yet, because the setup wizard
  // creates it after the sign-in.
  const signIn = (name: string, slug: string, getTokens: (onStatus: OnStatus) => Promise<LlmOAuthCredentials>) =>
    asOutcome(
      `${name} OAuth failed`,
      async () => {
        const tokens = await getTokens(logStatus(name));
        // The user has signed in to the provider. So the tokens must not go to another server, whose address somebody
        // may have written into the configuration file.
        if (getLlmConnection(slug)?.baseUrl) updateLlmConnection(slug, { baseUrl: null });
        await storeOAuthTokens(slug, tokens);
        windows.broadcastToAll(IPC_CHANNELS.LLM_CONNECTIONS_CHANGED);
      },
      explainSignInFailure,
    );
  const signOut = taking([text.min(1)], (_, slug) =>
    asOutcome('Failed to clear credentials', async () => {
      await credentials.deleteLlmCredentials(slug);
      windows.broadcastToAll(IPC_CHANNELS.LLM_CONNECTIONS_CHANGED);
    }),
  );
  const showCodeIn = (page: BridgePage) => (code: auth.DeviceCodeInfo) =>
    windows.sendToPage(page.id, IPC_CHANNELS.COPILOT_DEVICE_CODE, code);

  return {
    [IPC_CHANNELS.ONBOARDING_GET_AUTH_STATE]: async () => {
      const authState = await getAuthState();
      return { authState, setupNeeds: getSetupNeeds(authState) };
    },
    [IPC_CHANNELS.ONBOARDING_GET_SIGN_IN_WAYS]: () => ({
      anthropic: auth.signInWayOf('anthropic'),
      openai: auth.signInWayOf('openai'),
      copilot: auth.signInWayOf('copilot'),
    }),
    [IPC_CHANNELS.CREDENTIAL_HEALTH_CHECK]: () => credentials.checkHealth(getPreferredLlmConnections),

    [IPC_CHANNELS.ONBOARDING_START_CLAUDE_OAUTH]: () =>
      asOutcome(
        'Claude OAuth failed',
        async () => ({ authUrl: await auth.beginClaudeSignIn(logStatus('Claude')) }),
        explainSignInFailure,
      ),
    [IPC_CHANNELS.ONBOARDING_EXCHANGE_CLAUDE_CODE]: taking([text.trim(), text.min(1)], (_, code, slug) =>
      signIn('Claude', slug, async (onStatus) => {
        if (!auth.hasClaudeSignIn()) throw new Error('OAuth session expired. Please start again.');
        const { signal } = claudeSignIn;
        const tokens = await auth.finishClaudeSignIn(code, onStatus);
        signal.throwIfAborted();
        return tokens;
      }),
    ),
    [IPC_CHANNELS.ONBOARDING_HAS_CLAUDE_OAUTH_STATE]: auth.hasClaudeSignIn,
    [IPC_CHANNELS.ONBOARDING_CLEAR_CLAUDE_OAUTH_STATE]: cancelling(() => {
      auth.cancelClaudeSignIn();
      claudeSignIn.abort(new Error('OAuth flow cancelled'));
      claudeSignIn = new AbortController();
    }),

    [IPC_CHANNELS.CHATGPT_START_OAUTH]: taking([text.min(1)], (_, slug) =>
      signIn('ChatGPT', slug, auth.signInToChatGpt),
    ),
    [IPC_CHANNELS.CHATGPT_CANCEL_OAUTH]: cancelling(auth.cancelChatGptOAuth),
    [IPC_CHANNELS.CHATGPT_GET_AUTH_STATUS]: taking([text], async (_, slug) => {
      const tokens = await credentials.getLlmOAuth(slug);
      if (!tokens) return { authenticated: false };
      const authenticated = await credentials.hasLlmCredentials(slug, 'oauth');
      return { authenticated, expiresAt: tokens.expiresAt, hasRefreshToken: Boolean(tokens.refreshToken) };
    }),
    [IPC_CHANNELS.CHATGPT_LOGOUT]: signOut,

    [IPC_CHANNELS.COPILOT_START_OAUTH]: taking([text.min(1)], (page, slug) =>
      signIn('GitHub', slug, async (onStatus) => {
        const { accessToken } = await auth.startGithubOAuth(onStatus, showCodeIn(page));
        return { accessToken };
      }),
    ),
    [IPC_CHANNELS.COPILOT_CANCEL_OAUTH]: cancelling(auth.cancelGithubOAuth),
    [IPC_CHANNELS.COPILOT_GET_AUTH_STATUS]: taking([text], async (_, slug) => ({
      authenticated: (await credentials.getLlmOAuth(slug)) !== null,
    })),
    [IPC_CHANNELS.COPILOT_LOGOUT]: signOut,

    [IPC_CHANNELS.ONBOARDING_START_MCP_OAUTH]: taking([text], (_, mcpUrl) =>
      asOutcome('MCP OAuth failed', async () => {
        await new auth.ZorvaOAuth({ mcpUrl }, { onStatus: logStatus('MCP'), onError: logStatus('MCP') }).authenticate();
      }),
    ),

    [IPC_CHANNELS.LOGOUT]: async () => {
      try {
        await sessions.startOver(forgetCredentialsAndSettings);
        ipcLog.info('Logout complete - cleared all credentials and config');
      } finally {
        // Makes all windows show the active workspace. The workspaces that they showed before have new ids, or are no
        // longer in the configuration.
        const workspace = getActiveWorkspace();
        if (workspace) windows.moveAllTo(workspace.id);
      }
    },
  } satisfies Partial<Handlers>;
}

const FAILURES: Record<auth.SignInFailure, string> = {
  'not-set-up':
    'このサインインは、アプリの提供元による設定がまだ済んでいません。APIキーでの接続は、そのまま利用できます。',
  unsupported: 'このバージョンでは、このサインインを利用できません。APIキーでの接続は、そのまま利用できます。',
  'ports-taken':
    'サインインに必要なポート（1455と1457）を、ほかのアプリが使っています。そのアプリを終了してから、もう一度お試しください。',
  'no-browser': 'ブラウザを開けませんでした。既定のブラウザの設定を確認して、もう一度お試しください。',
  'wrong-code':
    'コードが途中で切れているか、別のサインインのものです。ページに表示されたコードをすべてコピーして、貼り付けてください。',
  'not-completed': 'サインインを完了できませんでした。もう一度お試しください。',
};

function explainSignInFailure(error: unknown): string | undefined {
  return error instanceof auth.SignInError ? FAILURES[error.failure] : undefined;
}

type OnStatus = (status: string) => void;

function logStatus(name: string): OnStatus {
  return (status) => ipcLog.info(`${name} OAuth: ${status}`);
}

function cancelling(cancel: () => void) {
  return () => asOutcome('Failed to cancel the sign-in', cancel);
}

/**
 * Signs the user out everywhere: deletes all credentials and the configuration file, and creates a new configuration.
 * The folders of workspaces, agents and goals stay. The application is then as after its first start, so the user can
 * set up a connection again.
 */
async function forgetCredentialsAndSettings(): Promise<void> {
  auth.cancelClaudeSignIn();
  auth.cancelChatGptOAuth();
  auth.cancelGithubOAuth();
  await getCredentialManager().clearAll();
  rmSync(getConfigPath(), { force: true });
  ensureUsableConfig();
}
