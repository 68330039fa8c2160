/*
 * Finds out whether a source works, by a look at the disk for a local path, an inspection for an
 * MCP server, or an HTTP request for an API. Each branch ends in a `ConnectionTest`: `connected`
 * and `failed` build one with an outcome, while a bare `{ lines }` stands for a result that proves
 * nothing either way. That difference matters to the caller in source-test.ts, which saves an
 * outcome in the source's configuration and otherwise leaves the stored status alone. The caller
 * also derives its verdict from the markers at the start of the lines.
 */
import { statSync } from 'node:fs';
import type { ApiSourceConfig, LoadedSource, McpSourceConfig } from '@zorva-agent/core';
import { getSourceCredentialManager, networkReasonOf } from '@zorva-agent/shared/auth';
import { inspectMcpSource } from '@zorva-agent/shared/source-servers';
import {
  buildUrl,
  redactorOf,
  RequestTimeout,
  sendApiRequest,
  type ApiAccess,
  type ApiRequest,
} from '@zorva-agent/shared/source-servers/api';
import { signInOf } from '@zorva-agent/shared/sources';
import { withoutSecrets } from '@zorva-agent/shared/utils';
import { nameWayIn } from './sign-in-request.ts';

/**
 * A line that starts with ✗ makes the whole source test fail, and one that starts with ⚠ makes it
 * pass with warnings. Details are indented by two spaces, so they never count as a marker.
 */
export interface ConnectionTest {
  lines: string[];
  /** Absent if the test does not show whether the source works. */
  outcome?: { connectionStatus: 'connected' | 'failed'; connectionError: string | undefined };
}

/**
 * Limits the whole probe, including its second request. The timeout message in `testApiConnection`
 * spells the value out as 10 seconds, so change both together.
 */
const PROBE_LIMIT_MS = 10_000;

/** Returns a failure as a part of the result. Throws only if the signal is aborted. */
export async function testConnection(source: LoadedSource, signal: AbortSignal): Promise<ConnectionTest> {
  const { config } = source;
  if (config.type === 'api') return testApiConnection(source, config.api, signal);
  if (config.type === 'mcp') return testMcpConnection(source, config.mcp, signal);
  const { path } = config.local;
  // A missing path gives undefined here instead of an exception, and so becomes an ordinary failed
  // result.
  const entry = statSync(path, { throwIfNoEntry: false });
  return entry
    ? connected(`✓ Local path exists: ${path}`, `  Type: ${entry.isDirectory() ? 'Directory' : 'File'}`)
    : failed('Path not found', `✗ Local path not found: ${path}`, '  Verify the path exists and is accessible');
}

async function testMcpConnection(source: LoadedSource, mcp: McpSourceConfig, signal: AbortSignal) {
  const isProgram = mcp.transport === 'stdio';
  const opening = isProgram ? `ℹ Testing stdio MCP: ${mcp.command}` : `ℹ Testing MCP server: ${mcp.url}`;
  const result = await inspectMcpSource(source, { signal });
  if (result.success) {
    const { tools, serverInfo } = result;
    const names = tools.slice(0, 5).map(({ name }) => name);
    const examples = tools.length > 5 ? `  Examples: ${names.join(', ')}, ...` : `  Tools: ${names.join(', ')}`;
    return connected(
      opening,
      isProgram ? '✓ MCP server started successfully' : '✓ MCP server connected',
      `  Tools available: ${tools.length}`,
      ...(tools.length > 0 ? [examples] : []),
      ...(serverInfo ? [`  Server: ${serverInfo.name} v${serverInfo.version || 'unknown'}`] : []),
    );
  }
  const { error, errorType } = result;
  // Has no outcome, so the stored status stays, but the ✗ still turns the report into an error.
  if (errorType === 'local-disabled') return { lines: [`✗ ${error}`] };
  // Separates two meanings of "needs-auth": with valid stored credentials the server has refused
  // them, which is a failure; without them the user has just not signed in yet, which is a
  // warning.
  const hasSentToken = await getSourceCredentialManager().hasValidCredentials(source);
  if (errorType !== 'needs-auth' || hasSentToken) return failed(error, opening, `✗ ${error}`);
  const advice = nameWayIn(source) ?? '  Set "authType" to "oauth" or "bearer" in config.json';
  return { lines: [opening, '⚠ MCP server requires authentication', advice] };
}

async function testApiConnection(source: LoadedSource, api: ApiSourceConfig, signal: AbortSignal) {
  const isMarked = source.config.isAuthenticated && signInOf(source.config).kind !== 'none';
  const credential = isMarked ? await getSourceCredentialManager().getApiCredential(source) : null;
  const access = { api, credential };
  const [firstHeader] = api.authType === 'header' ? (api.headerNames ?? []) : [];
  // Several headers need an object of values, so a plain string is reported before any request is
  // sent. An empty or absent list of names leaves `firstHeader` undefined and skips this check.
  if (firstHeader !== undefined && typeof credential === 'string') {
    const error = `Expected JSON token like {"${firstHeader || 'Header'}": "value"} but got non-JSON string`;
    return failed(error, '✗ Multi-header auth requires JSON token with header values');
  }

  // Without a configured endpoint, a source with a credential is tried with GET, and one without
  // with HEAD. A configured body is passed on only for POST.
  const { method, path, body, headers } = api.testEndpoint ?? { method: credential ? 'GET' : 'HEAD' };
  const request = { method, path, headers, params: method === 'POST' ? body : undefined };
  let status: number;
  try {
    status = await probe(access, request, signal);
  } catch (error) {
    // Must come first, or a cancelled test would be reported, and saved, as a failed connection.
    signal.throwIfAborted();
    // The reason ends up in the agent's answer and in the configuration file, so network errors go
    // through both redacting functions first.
    const reason =
      error instanceof RequestTimeout
        ? 'Request timed out after 10 seconds'
        : withoutSecrets(redactorOf(access)(networkReasonOf(error)));
    if (credential) return failed(reason, `✗ Connection failed: ${reason}`);
    const advice = '  Check if the URL is correct and the service is running';
    return failed('Connection failed', `✗ Cannot reach API endpoint (${api.baseUrl})`, `  ${reason}`, advice);
  }

  if (status >= 200 && status < 300) {
    return credential
      ? connected('✓ API connection successful (authenticated)', `  Status: ${status}`)
      : connected(`✓ API endpoint reachable (${buildUrl(access, request)})`);
  }
  if (status === 404) {
    const advice = api.testEndpoint
      ? `  Check if testEndpoint.path is correct: ${path}`
      : '  Consider adding testEndpoint configuration';
    return { lines: ['⚠ API returned 404 (endpoint not found)', advice] };
  }
  // Another status, such as 500, shows that something answered but not that the source works, so
  // there is no outcome.
  if (status !== 401 && status !== 403) return { lines: [`⚠ API returned ${status}`] };
  if (credential) {
    const advice = '  Re-authenticate the source to refresh credentials';
    return failed(`Auth failed: ${status}`, `✗ API returned ${status} (credentials invalid or expired)`, advice);
  }
  const advice = isMarked
    ? '  Source is marked authenticated but credentials could not be retrieved'
    : '  Authenticate the source to test with credentials';
  return { lines: [`⚠ API returned ${status} (authentication required)`, advice] };
}

/** Sends the request, and returns the HTTP status of the response. */
async function probe(
  access: ApiAccess,
  request: ApiRequest,
  signal: AbortSignal,
  end = Date.now() + PROBE_LIMIT_MS,
): Promise<number> {
  // `end` is fixed by the first call. If HEAD takes 4 seconds, the GET that follows has 6 left.
  const { status, body } = await sendApiRequest(access, request, signal, end - Date.now());
  // The status is enough, so the unread body is discarded to let go of the connection.
  await body?.cancel();
  // Some servers refuse HEAD although they answer GET. The second request is a GET, so this
  // recurses at most once.
  return status === 405 && request.method === 'HEAD' ? probe(access, { method: 'GET' }, signal, end) : status;
}

/**
 * The explicit undefined is needed: when the outcome is spread over the old configuration, it
 * replaces an earlier error.
 */
function connected(...lines: string[]): ConnectionTest {
  return { lines, outcome: { connectionStatus: 'connected', connectionError: undefined } };
}

function failed(connectionError: string, ...lines: string[]): ConnectionTest {
  return { lines, outcome: { connectionStatus: 'failed', connectionError } };
}
