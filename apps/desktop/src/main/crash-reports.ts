import { createHash } from 'node:crypto';
import { homedir, hostname } from 'node:os';
import type { ErrorEvent, Scope } from '@sentry/core';
import { withoutSecrets } from '@zorva-agent/shared/utils';
import { getAppVersion } from '@zorva-agent/shared/version';
import type { PageFailure } from '../shared/records.ts';
import { application } from './application.ts';
import { mainLog } from './logger.ts';

const REDACTED = '[REDACTED]';
const SECRET_HEADER = /^(authorization|cookie|x-api-key)$/i;
const SECRET_KEY = /token|key|secret|password|credential|auth/i;
const SEND_LIMIT_MS = 5000;

/** The address of the service for crash reports. If it is not set, no report is sent. */
const address = process.env.TOLVAN_CRASH_REPORT_URL;

let client: Promise<Scope> | undefined;
let tags: Record<string, string> = {};

/** Logs and reports errors that no other code handles. The application continues to run. */
export function handleUncaughtFailures(): void {
  process.on('uncaughtException', (error) => {
    mainLog.error('Uncaught exception:', error);
    void reportError(error);
  });
  process.on('unhandledRejection', (reason, promise) => {
    mainLog.error('Unhandled rejection at:', String(promise), 'reason:', reason);
    void reportError(reason);
  });
}

/** Sets tags for all later reports. They describe the configuration only roughly, such as the type of the connection. */
export function setCrashReportTags(description: Record<string, string>): void {
  tags = description;
}

/** Returns whether the service has received the report. Never fails. */
export async function reportError(reason: unknown, context?: Pick<PageFailure, 'tags' | 'extra'>): Promise<boolean> {
  if (!address) return false;
  try {
    const scope = await (client ??= createClient(address));
    const error = reason instanceof Error ? reason : new Error(String(reason));
    const id = scope.setTags(tags).captureException(error, { captureContext: context });
    await scope.getClient()?.flush(SEND_LIMIT_MS);
    return delivered.delete(id);
  } catch (error) {
    mainLog.warn('Failed to report an error:', error);
    return false;
  }
}

/** Removes credentials from a report, by changing the given object. */
function scrubEvent(event: ErrorEvent): ErrorEvent {
  const headers = event.request?.headers ?? {};
  for (const [name, value] of Object.entries(headers)) if (value && SECRET_HEADER.test(name)) headers[name] = REDACTED;
  for (const crumb of event.breadcrumbs ?? []) {
    const { data = {} } = crumb;
    for (const key of Object.keys(data)) if (SECRET_KEY.test(key)) data[key] = REDACTED;
    crumb.message &&= withoutSecrets(crumb.message);
  }
  for (const exception of event.exception?.values ?? []) exception.value &&= withoutSecrets(exception.value);
  for (const details of [event.tags, event.extra].filter((record) => record !== undefined)) {
    for (const [name, value] of Object.entries(details)) {
      if (typeof value === 'string') details[name] = withoutSecrets(value);
    }
  }
  event.message &&= withoutSecrets(event.message);
  return event;
}

/** The ids of the reports that the service has accepted. */
const delivered = new Set<string | undefined>();

/**
 * Creates the client for sending reports. Loads its library only at the first report, because loading takes a tenth of
 * a second.
 */
async function createClient(dsn: string): Promise<Scope> {
  const [core, server] = await Promise.all([import('@sentry/core'), import('@sentry/core/server')]);
  const reporter = new server.ServerRuntimeClient({
    dsn,
    environment: application.isPackaged ? 'production' : 'development',
    release: getAppVersion(),
    includeServerName: false,
    integrations: [],
    stackParser: core.createStackParser(server.nodeStackLineParser()),
    beforeSend: scrubEvent,
    transport: (options) =>
      core.createTransport(options, async ({ body }) => {
        const signal = AbortSignal.timeout(SEND_LIMIT_MS);
        const response = await fetch(options.url, { method: 'POST', body: Buffer.from(body), signal });
        await response.body?.cancel();
        return { statusCode: response.status };
      }),
  });
  reporter.on('afterSendEvent', ({ event_id }, { statusCode = 0 }) => {
    if (statusCode >= 200 && statusCode < 300) delivered.add(event_id);
  });
  const scope = new core.Scope();
  scope.setClient(reporter);
  const machineId = createHash('sha256').update(`${hostname()}${homedir()}`).digest('hex').slice(0, 16);
  return scope.setUser({ id: machineId });
}
