import type { PageFailure, TypedError } from '../../shared/types.ts';

// Reports leave through the main process, which takes the secrets out, and sends them only when it has an address.

const IGNORED_CONSOLE_PATTERNS = [
  'Received `true` for a non-boolean attribute',
  'Received `false` for a non-boolean attribute',
  'theme name already registered',
];

/** From now on, what the page logs as an error and what nothing has caught is reported. */
export function startCrashReports(): void {
  const log = console.error;
  console.error = (...values: unknown[]) => {
    log(...values);
    const error = values.find((value) => value instanceof Error);
    const message = values.filter((value) => typeof value === 'string' || value === error).join(' ');
    void send({ message, stack: error?.stack });
  };
  window.addEventListener('error', ({ error }) => error && void reportCrash(error));
  window.addEventListener('unhandledrejection', ({ reason }) => void reportCrash(reason));
}

/** Resolves to whether the report has arrived. */
export function reportCrash(error: unknown): Promise<boolean> {
  return send(error instanceof Error ? { message: error.message, stack: error.stack } : { message: String(error) });
}

/** Without the details and the underlying text of an error: they can hold the user's words and paths. */
export function reportAgentError(sessionId: string, error: string | TypedError): void {
  if (typeof error === 'string') {
    return void send({ message: error, tags: { errorSource: 'agent' }, extra: { sessionId } });
  }
  void send({
    message: `${error.title || 'Agent Error'}: ${error.message}`,
    tags: { errorSource: 'agent', errorCode: error.code || 'unknown' },
    extra: { sessionId, canRetry: error.canRetry },
  });
}

async function send(failure: PageFailure): Promise<boolean> {
  if (IGNORED_CONSOLE_PATTERNS.some((pattern) => failure.message.includes(pattern))) return false;
  // Not logged: that would be reported in turn.
  return window.appBridge.reportPageFailure(failure).catch(() => false);
}
