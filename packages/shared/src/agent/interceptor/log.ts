import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { isDebugEnabled } from '../../utils/index.ts';

const MAX_LOG_BYTES = 1_000_000;

/**
 * Writes a line for developers, when the debug log is on. What the runtime writes to its error output is shown to the
 * user, so this log has a file of its own. It gets numbers and names only, nothing of a header, a message or an error's
 * text, unless a developer has asked for the requests.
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
    // A request does not fail for its line in the log.
  }
}

/** What kind of error it was. Its text may quote the request. */
export function kindOf(error: unknown): string {
  if (!(error instanceof Error)) return typeof error;
  return 'code' in error ? `${error.name} ${String(error.code)}` : error.name;
}
