import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { isDebugEnabled } from '../../utils/index.ts';

const MAX_LOG_BYTES = 1_000_000;

/**
 * Writes a line to the debug log, if that is enabled. The log is a separate file, because the user would see lines on
 * the runtime's error stream. It contains only numbers and names, no headers, messages or error texts, unless a
 * developer has enabled the logging of requests.
 */
export function debugLog(text: string): void {
  if (!isDebugEnabled()) return;
  try {
    const folder = join(ensureLegacyConfigDir(), 'logs');
    mkdirSync(folder, { recursive: true });
    const file = join(folder, 'interceptor.log');
    const { size = 0 } = statSync(file, { throwIfNoEntry: false }) ?? {};
    if (size > MAX_LOG_BYTES) renameSync(file, `${file}.prev`);
    appendFileSync(file, `${new Date().toISOString()} [interceptor] ${text}\n`, { mode: 0o600 });
  } catch {
    // A request must not fail because of the log.
  }
}

/** Returns the error's type without its text, because that may quote the request. */
export function kindOf(error: unknown): string {
  if (!(error instanceof Error)) return typeof error;
  return 'code' in error ? `${error.name} ${String(error.code)}` : error.name;
}
