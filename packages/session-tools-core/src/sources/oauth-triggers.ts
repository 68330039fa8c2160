/*
 * Offers one tool for each kind of OAuth sign-in, all built from the `TRIGGERS` table. The table
 * holds what differs, and `requestSignIn` runs the common steps: load the source, compare its
 * provider, look for an existing token, let the entry prepare the request, and check that the
 * source uses OAuth on a fitting host. The callback that starts the sign-in comes after all of
 * these checks, so a call that is turned down starts nothing. The answer is returned before the
 * user has signed in.
 */
import type { AuthRequest, FolderSourceConfig, LoadedSource } from '@zorva-agent/core';
import {
  AUTH_TOOLS,
  explainForeignHost,
  getSourceCredentialManager,
  inferGoogleServiceFromUrl,
  inferMicrosoftServiceFromUrl,
  inferSlackServiceFromUrl,
  isGoogleOAuthConfigured,
} from '@zorva-agent/shared/auth';
import { defineTool, errorResponse, successResponse, type ToolAnswer } from '@zorva-agent/shared/mcp';
import { isOAuthSource, loadSource, type SourceSignIn } from '@zorva-agent/shared/sources';
import { beginRequest, signInInput, type SourceToolContext } from './sign-in-request.ts';

/**
 * Follows the return type of `beginRequest`, so a field added there reaches the requests below
 * without a change here.
 */
type RequestBase = ReturnType<typeof beginRequest>;

/**
 * In lower case, `provider` is the value that the source's configuration must have, and also the
 * prefix of the request id: "Google" gives "google" and "google-oauth".
 */
interface Trigger {
  name: string;
  displayName: string;
  /** Absent for MCP servers, because each MCP server names the address for its sign-in. */
  provider?: 'Google' | 'Slack' | 'Microsoft';
  /**
   * Leave out the note about the pause, because `oauthTriggerTools` appends it to each
   * description.
   */
  description: string;
  /** Added to the error message if the source has another provider, for example to name the tool for MCP sources. */
  elsewhere?: string;
  /** Returns the sign-in request, or an answer that explains why there is none. */
  prepare(config: FolderSourceConfig, base: RequestBase): AuthRequest | ToolAnswer;
}

/**
 * The key type demands an entry for every kind of sign-in that uses OAuth, so a new kind does not
 * compile until it has a trigger here.
 */
const TRIGGERS: Record<Exclude<SourceSignIn['kind'], 'none' | 'credential'>, Trigger> = {
  oauth: {
    name: AUTH_TOOLS.oauth,
    displayName: 'OAuth',
    description:
      "Start OAuth authentication for an MCP source.\n\nStarts the OAuth 2.0 flow with PKCE. The source must exist in the current workspace, with type 'mcp', authType 'oauth' and a valid MCP URL.",
    // Has to check the type itself, because without a `provider` the comparison in `requestSignIn`
    // is skipped.
    prepare(config, base) {
      return config.type === 'mcp'
        ? { type: 'oauth', ...base }
        : errorResponse(`Source '${config.slug}' is not an MCP source. OAuth is only for MCP sources.`);
    },
  },
  'oauth-google': {
    name: AUTH_TOOLS['oauth-google'],
    displayName: 'Google Auth',
    provider: 'Google',
    description:
      'Trigger Google OAuth authentication for a Google API source.\n\nThe user signs in with a Google account, in a browser window.\n\n**Supported services:** Gmail, Calendar, Drive',
    elsewhere: ' Use source_oauth_trigger for MCP sources.',
    // A source that is not an API leads to undefined fields here, not to an exception. A
    // configured service wins over the one inferred from the address.
    prepare(config, base) {
      const api = apiOf(config);
      return isGoogleOAuthConfigured(api?.googleOAuthClientId, api?.googleOAuthClientSecret)
        ? { type: 'oauth-google', ...base, service: api?.googleService ?? inferGoogleServiceFromUrl(api?.baseUrl) }
        : errorResponse(explainGoogleClient(config.slug));
    },
  },
  'oauth-slack': {
    name: AUTH_TOOLS['oauth-slack'],
    displayName: 'Slack Auth',
    provider: 'Slack',
    description:
      'Trigger Slack OAuth authentication for a Slack API source.\n\nThe user signs in with a Slack account, in a browser window.',
    prepare(config, base) {
      if (config.type === 'api') {
        const service = config.api.slackService ?? inferSlackServiceFromUrl(config.api.baseUrl) ?? 'full';
        return { type: 'oauth-slack', ...base, service };
      }
      const hint =
        config.type === 'mcp'
          ? 'For Slack integration, use the native Slack API approach (type: "api", provider: "slack") instead of an MCP server. This enables proper OAuth authentication via source_slack_oauth_trigger.'
          : '';
      return errorResponse(
        `source_slack_oauth_trigger only works with API sources (type: "api"), not ${config.type} sources. ${hint}`,
      );
    },
  },
  'oauth-microsoft': {
    name: AUTH_TOOLS['oauth-microsoft'],
    displayName: 'Microsoft Auth',
    provider: 'Microsoft',
    description:
      'Trigger Microsoft OAuth authentication for a Microsoft API source.\n\nThe user signs in with a Microsoft account, in a browser window.\n\n**Supported services:** Outlook, Calendar, OneDrive, Teams, SharePoint',
    prepare(config, base) {
      const api = apiOf(config);
      // Unlike Slack, there is no default. If neither the configuration nor the address tells the
      // service, the agent is asked to set one.
      const service = api?.microsoftService ?? inferMicrosoftServiceFromUrl(api?.baseUrl);
      return service
        ? { type: 'oauth-microsoft', ...base, service }
        : errorResponse(
            `Cannot determine Microsoft service for source '${config.slug}'. Set microsoftService ('outlook', 'microsoft-calendar', 'onedrive', 'teams', or 'sharepoint') in api config.`,
          );
    },
  },
};

export const oauthTriggerTools = Object.values(TRIGGERS).map((trigger) =>
  defineTool({
    name: trigger.name,
    displayName: trigger.displayName,
    description: `${trigger.description}\n\n**IMPORTANT:** After calling this tool, execution will be paused while OAuth completes.`,
    input: signInInput,
    run: (context: SourceToolContext, { sourceSlug }) => requestSignIn(trigger, context, sourceSlug),
  }),
);

async function requestSignIn(trigger: Trigger, context: SourceToolContext, slug: string): Promise<ToolAnswer> {
  const source = loadSource(context.workspacePath, slug);
  if (!source) return errorResponse(`Source '${slug}' not found.`);
  const { config } = source;
  const { provider, elsewhere = '' } = trigger;
  // Stays undefined for MCP sources, which turns off both the provider check and the shortcut for
  // sources that are already signed in.
  const id = provider?.toLowerCase();
  if (id && config.provider !== id) {
    // If a configuration file names no provider, the loaded configuration has the provider "custom".
    const hint =
      config.provider === 'custom'
        ? `Add "provider": "${id}" to config.json and retry.`
        : `This source has provider '${config.provider}'.${elsewhere}`;
    return errorResponse(`Source '${slug}' is not configured as a ${provider} API source. ${hint}`);
  }
  // Runs before `prepare`, so a source with a usable token gets this answer even if its OAuth
  // client is no longer configured.
  if (id && (await isSignedIn(source))) return successResponse(`Source '${slug}' is already authenticated.`);

  const request = trigger.prepare(config, beginRequest(id ? `${id}-oauth` : 'oauth', context, config));
  // Tells an answer from a request by its `text` field. No kind of `AuthRequest` may get a field
  // of that name, or it would be returned to the agent and never reach the callback.
  if ('text' in request) return request;
  // `prepare` does not look at the auth type, so an MCP source with "bearer" gets past it and is
  // stopped here.
  if (!isOAuthSource(config)) return successResponse(`Source '${slug}' does not use OAuth authentication.`);
  // The provider's name in the configuration is not enough. A source that claims "slack" but has
  // its address at shop.example is refused here.
  const refusal = explainForeignHost(config);
  if (refusal) return errorResponse(refusal);
  context.callbacks.onAuthRequest(request);
  const what = provider ? `${provider} OAuth` : 'OAuth authentication';
  return successResponse(`${what} requested for '${config.name}'. Opening browser for authentication.`);
}

/**
 * The flag alone does not count, because the token may have expired since. Without the flag, the
 * credential store is not asked at all.
 */
async function isSignedIn(source: LoadedSource): Promise<boolean> {
  return source.config.isAuthenticated === true && (await getSourceCredentialManager().getToken(source)) !== null;
}

function apiOf(config: FolderSourceConfig) {
  return config.type === 'api' ? config.api : undefined;
}

/**
 * Uses the same placeholders for the JSON and the shell variant, so the two options cannot drift
 * apart.
 */
function explainGoogleClient(slug: string): string {
  const client = {
    googleOAuthClientId: 'YOUR_CLIENT_ID.apps.googleusercontent.com',
    googleOAuthClientSecret: 'YOUR_CLIENT_SECRET',
  };
  return [
    `Google OAuth credentials not configured for source '${slug}'.`,
    '',
    'To authenticate with Google services, you need to provide your own OAuth credentials.',
    '',
    '**Option 1: Add credentials to source config**',
    "Edit the source's config.json and add:",
    '```json',
    JSON.stringify({ api: client }, null, 2),
    '```',
    '',
    '**Option 2: Set environment variables**',
    '```bash',
    `export GOOGLE_OAUTH_CLIENT_ID="${client.googleOAuthClientId}"`,
    `export GOOGLE_OAUTH_CLIENT_SECRET="${client.googleOAuthClientSecret}"`,
    '```',
  ].join('\n');
}
