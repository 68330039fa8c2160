/*
 * Runs the authorization code flow with PKCE for an MCP server and renews the tokens it yields. A
 * sign-in goes from discovery through the question about the token host, a local callback server
 * and client registration to the browser, and then exchanges the code. One AbortController for
 * each sign-in ties these steps together. What a refresh needs to know about the server is
 * returned as a TokenIssuer, so that later refreshes can do without discovery.
 */
import type { TokenIssuer } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { buildOAuthDeeplinkUrl } from './callback-page.ts';
import { createCallbackServer } from './callback-server.ts';
import { confirmTokenHost } from './consent-question.ts';
import { discoverOAuthMetadata, publicPart, type OAuthMetadata } from './discovery.ts';
import { openUrl } from './open-url.ts';
import { generatePKCE, generateState } from './pkce.ts';
import { ProviderError, requestJson, requestTokens, type TokenAnswer } from './provider-request.ts';
import type { OAuthSessionContext } from './types.ts';

/**
 * Eleven ports, so that several sign-ins can wait side by side. The message repeats the range as
 * text and has to change with it.
 */
const CALLBACK_ADDRESS = {
  path: '/oauth/callback',
  firstPort: 8914,
  lastPort: 8924,
  portsTaken: 'All OAuth callback ports (8914-8924) are in use. Please restart the application.',
};

const CLIENT_NAME = 'Zorva Agent';
/** Used for a server that does not register clients. */
const DEFAULT_CLIENT_ID = 'zorva-agent';
const DEFAULT_LIFETIME_MS = 3600 * 1000;

export interface OAuthFlowCallbacks {
  onStatus: (message: string) => void;
  onError: (message: string) => void;
}

export interface OAuthTokens {
  accessToken: string;
  refreshToken?: string;
  /** In milliseconds since the epoch. */
  expiresAt: number;
  tokenType: string;
}

/** Signs in to an MCP server, given only its address. Runs one sign-in at a time and stores nothing. */
export class ZorvaOAuth {
  readonly #mcpUrl: string;
  readonly #report: (message: string) => void;
  readonly #context: OAuthSessionContext | undefined;
  /**
   * Exists from the start, so that cancel can be called before the first sign-in.
   */
  #flow = new AbortController();

  constructor({ mcpUrl }: { mcpUrl: string }, { onStatus }: OAuthFlowCallbacks, context?: OAuthSessionContext) {
    this.#mcpUrl = mcpUrl;
    this.#report = onStatus;
    this.#context = context;
  }

  /** Returns the client id and the issuer too, because refreshing the tokens needs them. */
  async authenticate(): Promise<{ tokens: OAuthTokens; clientId: string; issuer: TokenIssuer }> {
    // Ends an earlier sign-in of this object that is still running. That one keeps its own signal
    // in a local constant, so the new controller does not revive it.
    this.cancel();
    this.#flow = new AbortController();
    const { signal } = this.#flow;

    this.#report('Fetching OAuth server configuration...');
    const metadata = await this.#step(
      'Failed to get OAuth metadata',
      discoverOAuthMetadata(this.#mcpUrl, this.#report, signal),
    );
    this.#report(`Found OAuth endpoints at ${publicPart(this.#mcpUrl)}`);
    await confirmTokenHost(metadata.authorization_endpoint, metadata.token_endpoint);
    // The question takes no signal, so a cancellation while it was open is noticed only here.
    signal.throwIfAborted();

    const { verifier, challenge } = generatePKCE();
    const state = generateState();
    this.#report('Generated PKCE challenge and state');

    this.#report('Starting callback server...');
    const deeplinkUrl = buildOAuthDeeplinkUrl(this.#context);
    const server = await this.#step(
      'Failed to start callback server',
      createCallbackServer({ state, issuer: metadata.issuer, deeplinkUrl, address: CALLBACK_ADDRESS }),
    );
    // Neither opening the browser nor waiting for the callback takes the signal. Closing the
    // server is what ends that wait on cancellation.
    signal.addEventListener('abort', server.close);
    try {
      this.#report(`Callback server listening on port ${server.port}`);
      const clientId = await this.#getClientId(metadata, server.redirectUri, signal);
      // An abort that happened before the listener was added does not fire it, and the default
      // client id involves no request that would notice. This check keeps the browser from opening
      // after a cancellation.
      signal.throwIfAborted();

      this.#report('Opening browser for authorization...');
      await openUrl(metadata.authorization_endpoint, {
        response_type: 'code',
        client_id: clientId,
        redirect_uri: server.redirectUri,
        state,
        code_challenge: challenge,
        code_challenge_method: 'S256',
        resource: metadata.resource,
      });
      this.#report('Waiting for you to authorize in browser...');
      const code = readCode((await server.promise).query);
      this.#report('Authorization code received!');

      this.#report('Exchanging authorization code for tokens...');
      const body = new URLSearchParams({
        grant_type: 'authorization_code',
        code,
        redirect_uri: server.redirectUri,
        client_id: clientId,
        code_verifier: verifier,
        resource: metadata.resource,
      });
      const failure = 'Failed to exchange code for tokens';
      const tokens = toOAuthTokens(await requestTokens(metadata.token_endpoint, { failure, body, signal }));
      this.#report('Tokens received successfully!');
      return { tokens, clientId, issuer: toTokenIssuer(metadata) };
    } finally {
      // Runs after success, failure and cancellation alike, so the port is released each time.
      // After a cancellation it is the second call of close.
      server.close();
    }
  }

  /**
   * Keeps the old refresh token if the server sends no new one. Credentials of earlier versions have no `known` issuer.
   * For these, the issuer is looked up at the MCP server, and the caller must store the returned issuer.
   */
  async refreshAccessToken(
    refreshToken: string,
    clientId: string,
    known?: TokenIssuer,
  ): Promise<OAuthTokens & { issuer: TokenIssuer }> {
    const issuer = known ?? (await this.#findIssuer());
    const { tokenEndpoint, resource } = issuer;
    const body = new URLSearchParams({
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: clientId,
      resource,
    });
    try {
      const answer = await requestTokens(tokenEndpoint, { failure: 'Failed to refresh token', body });
      // The order of the spreads decides which refresh token stays: a new one overrides the old
      // one. This works because toOAuthTokens leaves the field out when there is none, as an
      // undefined value would erase the old token.
      return { refreshToken, ...toOAuthTokens(answer), issuer };
    } catch (error) {
      const isGone = error instanceof ProviderError && (error.status === 404 || error.status === 410);
      // Discovery is repeated only for a stored issuer whose endpoint answers 404 or 410. In other
      // cases the issuer stays the same, so the next check throws the original error.
      const moved = known && isGone ? await this.#findIssuer() : issuer;
      // Tries again only if the same issuer has a new token endpoint. No other issuer may receive the refresh token.
      if (moved.url !== issuer.url || moved.tokenEndpoint === tokenEndpoint) throw error;
      // Suppose /token gives 404 and discovery now names /oauth/token: the second call goes there.
      // If that fails with 404 too and discovery still names it, the error is thrown, so the calls
      // end.
      return this.refreshAccessToken(refreshToken, clientId, moved);
    }
  }

  /** Whether the server has sign-in metadata. */
  async checkAuthRequired(): Promise<boolean> {
    this.#report('Checking if authentication is required...');
    // Whatever makes discovery fail, the answer is false and not an error.
    const isRequired = await discoverOAuthMetadata(this.#mcpUrl, this.#report).then(
      () => true,
      () => false,
    );
    this.#report(
      isRequired ? 'OAuth required - server has OAuth metadata' : 'No OAuth metadata found - server may be public',
    );
    return isRequired;
  }

  /**
   * Affects the sign-in only. Refreshes and checkAuthRequired do not use this signal.
   */
  cancel(): void {
    this.#flow.abort(new Error('OAuth flow cancelled'));
  }

  async #findIssuer(): Promise<TokenIssuer> {
    return toTokenIssuer(await discoverOAuthMetadata(this.#mcpUrl, this.#report));
  }

  async #getClientId({ registration_endpoint }: OAuthMetadata, redirectUri: string, signal: AbortSignal) {
    if (!registration_endpoint) {
      this.#report(`Using default client ID: ${DEFAULT_CLIENT_ID}`);
      return DEFAULT_CLIENT_ID;
    }
    this.#report(`Registering client at ${registration_endpoint}...`);
    const clientId = await this.#step(
      'Client registration failed',
      registerClient(registration_endpoint, redirectUri, signal),
    );
    this.#report(`Registered as client: ${clientId}`);
    return clientId;
  }

  /**
   * Takes work that has already started, reports its failure with the step's name, and passes on
   * the same error.
   */
  async #step<T>(failure: string, work: Promise<T>): Promise<T> {
    try {
      return await work;
    } catch (error) {
      this.#report(`${failure}: ${reasonOf(error)}`);
      throw error;
    }
  }
}

/**
 * Done at each sign-in, because the redirect address contains the port that was free this time.
 * The client is registered without a secret, so the code verifier is what protects the exchange.
 */
async function registerClient(endpoint: string, redirectUri: string, signal: AbortSignal): Promise<string> {
  const failure = 'Failed to register OAuth client';
  const answer = await requestJson(endpoint, {
    failure,
    body: {
      client_name: CLIENT_NAME,
      redirect_uris: [redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    signal,
  });
  const { data } = z.object({ client_id: z.string().min(1) }).safeParse(answer);
  if (!data) throw new Error(`${failure}: no client_id in the answer`);
  return data.client_id;
}

function toTokenIssuer({ issuer: url, token_endpoint: tokenEndpoint, resource }: OAuthMetadata): TokenIssuer {
  return { url, tokenEndpoint, resource };
}

/**
 * An error takes precedence over a code, and an empty code counts as missing.
 */
function readCode({ error, code }: Record<string, string>): string {
  if (error) throw new Error(`OAuth error: ${error}`);
  if (!code) throw new Error('No authorization code');
  return code;
}

/**
 * Without a stated lifetime, the tokens are taken to expire 3,600,000 ms, which is one hour, from
 * now.
 */
function toOAuthTokens({ accessToken, refreshToken, expiresAt, tokenType }: TokenAnswer): OAuthTokens {
  return {
    accessToken,
    ...(refreshToken && { refreshToken }),
    expiresAt: expiresAt ?? Date.now() + DEFAULT_LIFETIME_MS,
    tokenType: tokenType ?? 'Bearer',
  };
}
