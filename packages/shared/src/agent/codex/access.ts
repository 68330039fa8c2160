import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import * as z from 'zod';
import { getValidChatGptTokens } from '../../auth-state/index.ts';
import { getLlmConnection } from '../../config/index.ts';
import { getCredentialManager } from '../../credentials/index.ts';
import { createLogger } from '../../utils/index.ts';
import { ExplainedError, signInRequired } from '../kept-runtime/failure.ts';

const log = createLogger('codex');

export interface CodexAccess {
  connectionSlug: string;
  program: string;
  /** Absent means OpenAI's own server for this kind of sign-in. */
  baseUrl?: string;
  /** The parameters of "account/login/start". Absent for a server that needs no sign-in. */
  login?: { type: 'apiKey'; apiKey: string } | ({ type: 'chatgptAuthTokens' } & ChatGptLogin);
}

interface ChatGptLogin {
  accessToken: string;
  chatgptAccountId: string;
}

const NO_TOKENS = 'No ChatGPT tokens available. Please check your Codex login in Settings → AI.';
const NO_KEY = 'No OpenAI API key available. Please configure your API key in Settings → AI.';

const OTHER_SERVER = 'The address of this connection has changed. Please sign in again in Settings → AI.';

const ACCOUNT_CLAIM = 'https://api.openai.com/auth';
const claimsSchema = z.object({ [ACCOUNT_CLAIM]: z.object({ chatgpt_account_id: z.string() }) });

export async function findCodexAccess(connectionSlug: string): Promise<CodexAccess> {
  const connection = getLlmConnection(connectionSlug);
  if (!connection) throw new Error(`LLM connection not found: ${connectionSlug}`);
  const { authType, baseUrl, codexPath } = connection;
  const access = {
    connectionSlug,
    program: codexPath || getCodexPath(),
    baseUrl: baseUrl ? `${baseUrl.replace(/(?:\/v1)?\/*$/, '')}/v1` : undefined,
  };
  if (authType === 'none') return access;
  if (!(await getCredentialManager().isForServerOf(connection))) throw new ExplainedError(signInRequired(OTHER_SERVER));
  if (authType === 'oauth') {
    return { ...access, login: { type: 'chatgptAuthTokens', ...(await findChatGptLogin(connectionSlug)) } };
  }
  const apiKey = await getCredentialManager().getLlmApiKey(connectionSlug);
  if (apiKey) return { ...access, login: { type: 'apiKey', apiKey } };
  // A server that the user has set up, for example on this computer, may need no key.
  if (baseUrl) return access;
  throw new ExplainedError(signInRequired(NO_KEY));
}

/**
 * Returns a valid ChatGPT token. `refusedToken` is a token that the provider has refused although it has not expired.
 */
export async function findChatGptLogin(connectionSlug: string, refusedToken?: string): Promise<ChatGptLogin> {
  const tokens = await getValidChatGptTokens(connectionSlug, refusedToken);
  const chatgptAccountId = tokens?.idToken && readAccountId(tokens.idToken);
  if (!chatgptAccountId) throw new ExplainedError(signInRequired(NO_TOKENS));
  return { accessToken: tokens.accessToken, chatgptAccountId };
}

export function readAccountId(idToken: string): string | undefined {
  // Returns undefined if the token has no account id. Such a token cannot be used, so the user must sign in again.
  return claimsSchema.safeParse(readClaims(idToken)).data?.[ACCOUNT_CLAIM].chatgpt_account_id;
}

/** Returns the claims of a JSON web token, or undefined for a token of another kind. */
export function readClaims(token: string): unknown {
  try {
    return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
  } catch {
    return undefined;
  }
}

export function getCodexPath(): string {
  const { platform, arch, env } = process;
  if (env.CODEX_PATH) {
    if (existsSync(env.CODEX_PATH)) return env.CODEX_PATH;
    log.warn(`CODEX_PATH set to ${env.CODEX_PATH} but file does not exist, falling back to other sources`);
  }
  const system =
    platform === 'win32' ? 'pc-windows-msvc' : platform === 'darwin' ? 'apple-darwin' : 'unknown-linux-musl';
  const target = `${arch === 'arm64' ? 'aarch64' : 'x86_64'}-${system}`;
  const manifest = createRequire(import.meta.url).resolve(`@openai/codex-${platform}-${arch}/package.json`);
  return join(dirname(manifest), 'vendor', target, 'bin', platform === 'win32' ? 'codex.exe' : 'codex');
}
