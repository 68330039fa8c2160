import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { Query } from '@anthropic-ai/claude-agent-sdk';
import * as z from 'zod';
import { SignInError, type Person, type RuntimeSignIn, type TokenAnswer } from '../../auth/index.ts';
import { connectionLost } from '../kept-runtime/failure.ts';
import { withSignInRuntime } from '../kept-runtime/sign-in.ts';
import type { RuntimePlace } from '../kept-runtime/types.ts';
import { deferred } from '../kept-runtime/waiting.ts';

const text = z.string().min(1);
const startSchema = z.object({ manualUrl: text });
const storedSchema = z.object({
  claudeAiOauth: z.object({ accessToken: text, refreshToken: text, expiresAt: z.number() }),
});

/** The permissions of a renewed token. The runtime requires them for the renewal. */
const SCOPES = 'user:profile user:inference';

const NO_MESSAGES: AsyncIterable<never> = {
  [Symbol.asyncIterator]: () => ({ next: () => new Promise(() => {}) }),
};

export const claudeSignIn: RuntimeSignIn = {
  signIn: (person, signal) =>
    withSignInRuntime(
      (place) => new ClaudeProcess(place),
      (runtime) => runtime.signIn(person),
      signal,
    ),
  renew: (tokens) =>
    withSignInRuntime(
      (place) => new ClaudeProcess(place),
      (runtime) => runtime.renew(tokens),
    ),
};

/** A Claude runtime that stores its tokens in a private folder. */
class ClaudeProcess {
  readonly #home: string;
  readonly #env: Record<string, string>;
  readonly #end = deferred<never>();
  #child: ChildProcess | undefined;

  constructor({ home, env }: RuntimePlace) {
    this.#home = home;
    // On macOS the runtime stores tokens in the keychain if it finds the program for that. With this PATH it does not
    // find the program, so it stores the tokens in `home`.
    this.#env = { ...env, PATH: home, CLAUDE_CONFIG_DIR: home };
  }

  signIn(person: Person): Promise<TokenAnswer> {
    return Promise.race([this.#end.promise, this.#signIn(person)]);
  }

  /** Returns null when the provider refuses the renewal permanently. */
  async renew({ refreshToken = '' }: TokenAnswer): Promise<TokenAnswer | null> {
    const { resolve } = createRequire(import.meta.url);
    const script = join(dirname(resolve('@anthropic-ai/claude-agent-sdk')), 'cli.js');
    const env = { ...this.#env, CLAUDE_CODE_OAUTH_REFRESH_TOKEN: refreshToken, CLAUDE_CODE_OAUTH_SCOPES: SCOPES };
    const child = this.#start([script, 'auth', 'login'], env);
    let errors = '';
    child.stderr.setEncoding('utf8').on('data', (piece: string) => (errors += piece));
    const [exitCode] = await once(child, 'close');
    if (exitCode === 0) return this.#readTokens();
    if (errors.includes('status code 400')) return null;
    throw new Error(`The Claude runtime could not renew the tokens: ${errors.trim()}`);
  }

  async kill(): Promise<void> {
    this.#end.reject(connectionLost('Claude'));
    const child = this.#child;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    const ended = once(child, 'exit');
    child.kill('SIGKILL');
    await ended;
  }

  async #signIn({ open, readCode }: Person): Promise<TokenAnswer> {
    const { query } = await import('@anthropic-ai/claude-agent-sdk');
    const session = query({
      prompt: NO_MESSAGES,
      options: {
        env: this.#env,
        cwd: this.#home,
        settingSources: [],
        // Starts the process here, because the SDK would add all variables of the application again, including those
        // with the user's other accounts.
        spawnClaudeCodeProcess: ({ args }) => this.#start(args, this.#env),
      },
    });
    const { manualUrl } = startSchema.parse(await call(session, 'claudeAuthenticate', true));
    await open(manualUrl);
    const [code, state] = (await readCode(manualUrl)).split('#');
    await call(session, 'claudeOAuthCallback', code, state);
    return this.#readTokens();
  }

  #start(args: string[], env: NodeJS.ProcessEnv) {
    const child = spawn(process.execPath, args, { cwd: this.#home, env, windowsHide: true });
    this.#child = child;
    child.stdin.on('error', () => {}); // ignores write errors, because the exit is reported below
    child.once('exit', () => this.#end.reject(connectionLost('Claude')));
    return child;
  }

  #readTokens(): TokenAnswer {
    const stored: unknown = JSON.parse(readFileSync(join(this.#home, '.credentials.json'), 'utf8'));
    const { accessToken, refreshToken, expiresAt } = storedSchema.parse(stored).claudeAiOauth;
    return { accessToken, refreshToken, expiresAt };
  }
}

/** Calls a method that the SDK has but does not declare in its types. Another version may lack it. */
async function call(
  session: Query,
  name: 'claudeAuthenticate' | 'claudeOAuthCallback',
  ...args: unknown[]
): Promise<unknown> {
  const method: unknown = Reflect.get(session, name);
  if (typeof method !== 'function') throw new SignInError('unsupported', `The Claude SDK has no ${name}`);
  return method.apply(session, args);
}
