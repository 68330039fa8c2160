import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { SignInError, type RuntimeSignIn } from '../../auth/index.ts';
import { atomicWriteFileSync } from '../../utils/index.ts';
import { withSignInRuntime } from '../kept-runtime/sign-in.ts';
import type { RuntimePlace } from '../kept-runtime/types.ts';
import { deferred } from '../kept-runtime/waiting.ts';
import { getCodexPath, readAccountId, readClaims } from './access.ts';
import { AppServerClient } from './app-server-client.ts';

/** Stores the tokens in a file of the private folder instead of the system's keychain. */
const CONFIG = `cli_auth_credentials_store = "file"
features = { plugins = false }
analytics = { enabled = false }
`;

const text = z.string().min(1);
const startSchema = z.object({ authUrl: text });
const completedSchema = z.object({ success: z.boolean(), error: z.string().nullish() });
const accountSchema = z.object({ account: z.unknown() });
const expirySchema = z.object({ exp: z.number() });
const authSchema = z.object({ tokens: z.object({ id_token: text, access_token: text, refresh_token: text }) });

export const codexSignIn: RuntimeSignIn = {
  signIn({ open }, signal) {
    const work = async (server: SignInServer) => {
      const authUrl = await server.beginSignIn();
      // Stops waiting for the browser to open if the sign-in is cancelled in the meantime.
      await Promise.race([open(authUrl), server.completed]);
      const { success, error } = await server.completed;
      if (!success) throw new Error(error ?? 'Codex does not say why');
      return server.readTokens();
    };
    return withSignInRuntime((place) => new SignInServer(place), work, signal);
  },

  renew(tokens) {
    const { accessToken: access_token, refreshToken: refresh_token, idToken: id_token = '' } = tokens;
    // Without the account's id, Codex assumes that the tokens belong to another account.
    const stored = { id_token, access_token, refresh_token, account_id: readAccountId(id_token) };
    const auth = { auth_mode: 'chatgpt', tokens: stored, last_refresh: new Date() };
    const work = async (server: SignInServer) => {
      if (!(await server.refresh())) return null;
      const renewed = server.readTokens();
      // An unchanged token means that the provider could not be reached. Codex does not report that itself.
      if (renewed.accessToken === access_token) throw new Error('The provider cannot be asked now');
      return renewed;
    };
    return withSignInRuntime((place) => new SignInServer(place, auth), work);
  },
};

/** A Codex app-server that stores its tokens in a private folder. */
class SignInServer {
  readonly #authFile: string;
  readonly #client: AppServerClient;
  readonly #completed = deferred<z.infer<typeof completedSchema>>();

  constructor({ home, cwd, env }: RuntimePlace, auth?: object) {
    this.#authFile = join(home, 'auth.json');
    atomicWriteFileSync(join(home, 'config.toml'), CONFIG);
    if (auth) atomicWriteFileSync(this.#authFile, JSON.stringify(auth), { mode: 0o600 });
    this.#client = new AppServerClient({
      program: getCodexPath(),
      cwd,
      env: { ...env, CODEX_HOME: home },
      onNotification: (method, params) => {
        if (method === 'account/login/completed') this.#completed.resolve(completedSchema.parse(params));
      },
      onRequest: async () => undefined,
    });
    void this.#client.ended.then(this.#completed.reject);
  }

  /** Resolves when the user has finished in the browser. The tokens are then stored, or the sign-in has failed. */
  get completed(): Promise<z.infer<typeof completedSchema>> {
    return this.#completed.promise;
  }

  /** Returns the address of the sign-in page. */
  async beginSignIn(): Promise<string> {
    try {
      await this.#client.initialize();
      return startSchema.parse(await this.#client.request('account/login/start', { type: 'chatgpt' })).authUrl;
    } catch (error) {
      if (!this.#client.isConnected) throw error;
      const reason = reasonOf(error);
      throw new SignInError(/port .* in use/i.test(reason) ? 'ports-taken' : 'unsupported', reason);
    }
  }

  /** Returns false when the provider refuses the renewal permanently. */
  async refresh(): Promise<boolean> {
    await this.#client.initialize();
    const { account } = accountSchema.parse(await this.#client.request('account/read', { refreshToken: true }));
    return account !== null;
  }

  readTokens() {
    const { tokens } = authSchema.parse(JSON.parse(readFileSync(this.#authFile, 'utf8')));
    const { id_token: idToken, access_token: accessToken, refresh_token: refreshToken } = tokens;
    const { data } = expirySchema.safeParse(readClaims(accessToken));
    return { idToken, accessToken, refreshToken, expiresAt: data && data.exp * 1000 };
  }

  async kill(): Promise<void> {
    this.#client.kill();
    await this.#client.ended;
  }
}
