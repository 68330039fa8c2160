import type { PageFailure, TypedError } from '../../shared/types.ts';

// Sends crash reports to the main process. The main process removes secrets from them. It sends them on only if a
// server for reports is configured.

const IGNORED_CONSOLE_PATTERNS = [
  'Received `true` for a non-boolean attribute',
  'Received `false` for a non-boolean attribute',
  'theme name already registered',
];

/** Starts reporting everything that the page logs with `console.error`, and all uncaught errors. */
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

/** Sends a report of the error. Resolves to true if the report was delivered. */
export function reportCrash(error: unknown): Promise<boolean> {
  return send(error instanceof Error ? { message: error.message, stack: error.stack } : { message: String(error) });
}

/**
 * Reports an error of an agent without its details and its original text, because these can contain the user's words
 * and paths.
 */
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
  // If sending fails, nothing is logged, because the log entry would cause another report.
  return window.appBridge.reportPageFailure(failure).catch(() => false);
}
