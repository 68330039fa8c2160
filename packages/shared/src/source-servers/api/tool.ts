/*
 * Gives a session one tool that sends requests to the REST API of a source. Name, description and
 * input schema are fixed when the tool is created, but `run` asks `findAccess` for the API data
 * and the credential at each call. The result is either an access or a key of `NO_ACCESS`, whose
 * text becomes the answer. With an access, `callApi` sends the request, and after a 401 it calls
 * itself with a renewed credential if there is one. Refusals and failed requests reach the model
 * as answers with `isError`.
 */
import { join } from 'node:path';
import type { LoadedSource } from '@zorva-agent/core';
import * as z from 'zod';
import {
  getSourceCredentialManager,
  networkReasonOf,
  refreshOAuthTokensIfNeeded,
  renewRefusedToken,
} from '../../auth/index.ts';
import { defineTool, handleLargeResponse, type Tool, type ToolAnswer, type ToolResponse } from '../../mcp/index.ts';
import { isOAuthSource, isSourceUsable, loadSource, signInOf } from '../../sources/index.ts';
import { createLogger, cutText, toApiToolName, withoutSecrets } from '../../utils/index.ts';
import { DownloadFailure } from './downloads.ts';
import { buildUrl, redactorOf, RequestTimeout, sendApiRequest, type ApiAccess } from './request.ts';
import { readResponse } from './response.ts';

const log = createLogger('sources');

export interface ApiToolContext extends Pick<ToolResponse, 'summarize' | 'hasTransformData'> {
  /** The folder for files and long texts. If missing, every answer is returned as text. */
  sessionPath?: string;
  /** Returns the purpose of a call, as the model describes it. Used if the call's input does not contain it. */
  findIntent?: (callId: string) => string | undefined;
}

/**
 * `explainFailure` names the 30 seconds in its text, so both have to change together.
 */
const FETCH_TIMEOUT_MS = 30_000;
/** The Claude runtime cuts off longer descriptions. */
const MAX_DESCRIPTION_LENGTH = 2048;

const inputSchema = z.object({
  path: z.string().describe('API endpoint path, e.g., "/search" or "/v1/completions"'),
  method: z
    .enum(['GET', 'POST', 'PUT', 'DELETE', 'PATCH'])
    .describe('HTTP method - check documentation for correct method per endpoint'),
  params: z
    .record(z.string(), z.unknown())
    .optional()
    .describe('Request body (POST/PUT/PATCH) or query parameters (GET)'),
  _intent: z
    .string()
    .optional()
    .describe('REQUIRED: Describe what you are trying to accomplish with this API call (1-2 sentences)'),
});

type Input = z.output<typeof inputSchema>;

/**
 * Creates the only tool of a REST API. Each call reads the source and its credential again, so that signing out takes
 * effect at once.
 */
export function createApiTool(source: LoadedSource): Tool<ApiToolContext> {
  const { slug, name } = source.config;
  return defineTool({
    name: toApiToolName(slug),
    displayName: name,
    description: buildToolDescription(source),
    input: inputSchema,
    async run(context: ApiToolContext, input, signal, callId) {
      const access = await findAccess(source.workspaceRootPath, slug);
      if (typeof access === 'string') return { text: NO_ACCESS[access](name), isError: true };
      // An intent in the input wins, even an empty one, because `??` replaces just null and
      // undefined. Without a `callId` there is nothing to look up.
      const _intent = input._intent ?? (callId && context.findIntent?.(callId));
      return callApi(source, access, context, { ...input, _intent }, signal);
    },
  });
}

/**
 * The keys are also the reasons that `findAccess` can return, so a new reason needs its text here.
 */
const NO_ACCESS = {
  'signed out': (name: string) =>
    `Authentication required for ${name}. Please authenticate the source in Zorva Agent settings.`,
  'not renewed': (name: string) =>
    `The access to ${name} has to be renewed, and its sign-in service cannot be reached now. The user is still signed in: try again in some minutes.`,
};

async function findAccess(workspaceRoot: string, slug: string): Promise<ApiAccess | keyof typeof NO_ACCESS> {
  const source = loadSource(workspaceRoot, slug);
  // Also covers a source that was deleted or has become another type since the tool was created.
  if (source?.config.type !== 'api' || !isSourceUsable(source)) return 'signed out';
  const { api } = source.config;
  if (signInOf(source.config).kind === 'none') return { api, credential: null };
  // Has to come before the credential is read, so that a token renewed here is the one that goes
  // into the access.
  await refreshOAuthTokensIfNeeded([source]);
  const credentials = getSourceCredentialManager();
  const credential = await credentials.getApiCredential(source);
  if (credential) return { api, credential };
  return (await credentials.canRecover(source)) ? 'not renewed' : 'signed out';
}

/**
 * Renews a token that the API has refused before its time. Returns null if there is no newer token, or if the user has
 * entered a key instead. Some APIs refuse single requests although the key is valid, so the key is kept.
 */
async function renewAccess({ workspaceRootPath, config: { slug } }: LoadedSource, refused: ApiAccess) {
  const source = loadSource(workspaceRootPath, slug);
  if (!source || !isOAuthSource(source.config)) return null;
  await renewRefusedToken(source);
  const access = await findAccess(workspaceRootPath, slug);
  // A reason is passed on for `callApi` to report. An unchanged credential gives null, which ends
  // the repetition: `callApi` then reports the 401 instead of calling itself again with what was
  // just refused.
  return typeof access !== 'string' && access.credential === refused.credential ? null : access;
}

async function callApi(
  source: LoadedSource,
  access: ApiAccess,
  toolContext: ApiToolContext,
  input: Input,
  signal: AbortSignal,
): Promise<ToolAnswer> {
  const { slug, name } = source.config;
  const { sessionPath, summarize, hasTransformData } = toolContext;
  const { method, path, params, _intent: intent } = input;
  const redact = redactorOf(access);
  // Outside the `try`, so a call that was cancelled before its start rejects, whereas a
  // cancellation during the request becomes an error answer.
  signal.throwIfAborted();
  // Aborted at the end of each call, to close a response that was not read completely.
  const end = new AbortController();
  try {
    // Built with a null credential, to keep the key out of the logged address.
    log.debug(`${slug}: ${method} ${withoutSecrets(buildUrl({ ...access, credential: null }, input))}`);
    const response = await sendApiRequest(access, input, AbortSignal.any([signal, end.signal]), FETCH_TIMEOUT_MS);
    const renewed = response.status === 401 ? await renewAccess(source, access) : null;
    if (typeof renewed === 'string') return { text: NO_ACCESS[renewed](name), isError: true };
    // Without `await`, a rejection of the repeated call, for example by its `throwIfAborted`,
    // would bypass the `catch` below.
    if (renewed) return await callApi(source, renewed, toolContext, input, signal);
    const whole = await readResponse(response, { path, sessionPath, redact });
    const context = { toolName: toApiToolName(slug), path, input: params, intent };
    // Falls back to the whole text if there is no folder or `handleLargeResponse` returns nothing.
    // Long error texts take this way too.
    const text =
      (sessionPath &&
        (await handleLargeResponse({ text: whole, sessionPath, context, summarize, hasTransformData }))) ||
      whole;
    if (response.ok) return { text };
    log.debug(`${slug} error ${response.status}: ${cutText(whole, 200)}`);
    return { text: `API Error ${response.status}: ${text}`, isError: true };
  } catch (error) {
    // The text goes to the log and to the model, so it is redacted before both.
    const text = withoutSecrets(redact(explainFailure(error)));
    log.debug(`${slug}: ${text}`);
    return { text, isError: true };
  } finally {
    // Also runs on the early returns. After a 401 that led to a renewal, for example, the body of
    // the refused response is still unread.
    end.abort();
  }
}

function explainFailure(error: unknown): string {
  if (error instanceof DownloadFailure) return error.message;
  return error instanceof RequestTimeout
    ? 'Request timed out after 30 seconds. The API may be slow or unresponsive.'
    : `Request failed: ${networkReasonOf(error) || 'Unknown error'}`;
}

function buildToolDescription({ config, guide, folderPath }: LoadedSource): string {
  const address = config.type === 'api' ? withoutSecrets(config.api.baseUrl) : '';
  const opening = `Make authenticated requests to ${config.slug} API (${address})\n\nAuthentication is handled automatically - just specify path, method, and params.\n\n`;
  if (!guide?.raw) {
    return `${opening}⚠️ This API was cached with an older format. You can still make requests but you'll need to figure out the endpoints yourself.`;
  }
  const whole = `${opening}**Binary Files:** Binary responses (PDFs, images, archives, etc.) are automatically saved to the session downloads folder. You'll receive: { type: "file_download", path, filename, mimeType, size, sizeHuman }. Reference the path when telling users about downloaded files.\n\n${guide.raw}`;
  if (whole.length <= MAX_DESCRIPTION_LENGTH) return whole;
  const ending = `\n\n[Guide truncated - see ${join(folderPath, 'guide.md')} for full documentation]`;
  // The ending contains the folder's path, so its length varies and is subtracted from the limit.
  // An ending of 100 characters leaves 1948 for the opening and the guide.
  return cutText(whole, MAX_DESCRIPTION_LENGTH - ending.length) + ending;
}
