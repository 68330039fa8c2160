import { randomUUID } from 'node:crypto';
import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../utils/index.ts';
import { EVENT_LOG_FILE } from '../workspaces/index.ts';
import type { AppEvent, EventPayload } from './events.ts';

const log = createLogger('hook-system');
const FLUSH_DELAY_MS = 100;
const MAX_RETRIES = 3;
const RETRY_DELAY_MS = 100;
/**
 * The maximum number of waiting lines. While the workspace's drive is disconnected, a line is added every minute and
 * none can be written.
 */
const MAX_KEPT_LINES = 1000;

/**
 * Appends a line for each event to events.jsonl, for people and their scripts. The application never reads this file.
 */
export class HookEventLogger {
  readonly #file: string;
  readonly #workspaceId: string;
  #lines: string[] = [];
  #timer?: NodeJS.Timeout;
  #writing = Promise.resolve();

  constructor(workspaceRootPath: string, workspaceId: string) {
    this.#file = join(workspaceRootPath, EVENT_LOG_FILE);
    this.#workspaceId = workspaceId;
  }

  log(type: AppEvent, data: EventPayload): void {
    const now = new Date();
    const entry = {
      id: randomUUID(),
      time: now.toISOString(),
      source: 'zorva-agent/hooks',
      type,
      sessionId: data.sessionId,
      workspaceId: this.#workspaceId,
      data,
      results: [],
      durationMs: now.getTime() - data.timestamp,
    };
    this.#lines.push(`${JSON.stringify(entry)}\n`);
    this.#timer ??= setTimeout(() => void this.flush(), FLUSH_DELAY_MS);
  }

  /** Writes the waiting lines. Never rejects: lines that cannot be written are kept for the next attempt. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#writing = this.#writing.then(() => this.#write());
    return this.#writing;
  }

  async #write(): Promise<void> {
    const lines = this.#lines.splice(0);
    if (lines.length === 0) return;
    for (let attempt = 1; attempt <= MAX_RETRIES; attempt++) {
      try {
        return await appendFile(this.#file, lines.join(''));
      } catch (error) {
        log.error(`Write failed (attempt ${attempt}/${MAX_RETRIES}):`, error);
        if (attempt < MAX_RETRIES) await sleep(RETRY_DELAY_MS * 2 ** (attempt - 1));
      }
    }
    this.#lines = [...lines, ...this.#lines].slice(-MAX_KEPT_LINES);
    log.error(`Events re-queued after ${MAX_RETRIES} failed attempts`);
  }
}
