/*
 * Counts the running turns and combines the count with the user's setting. Every change goes
 * through `update`, which calls the shell only if the result differs from the last request.
 */
import { getKeepAwakeWhileRunning } from '@zorva-agent/shared/config';
import type { Shell } from '@zorva-agent/shell';
import { mainLog } from './logger.ts';

/** Keeps the display on while an agent works, if the user has turned this setting on. */
export class PowerManager {
  readonly #shell: Pick<Shell, 'keepAwake'>;
  #activeSessionCount = 0;
  #isBlocking = false;

  constructor(shell: Pick<Shell, 'keepAwake'>) {
    this.#shell = shell;
  }

  onSessionStarted(): void {
    this.#activeSessionCount++;
    this.update();
  }

  onSessionStopped(): void {
    // Without the lower limit, an extra stop would give -1, and the next start would only reach 0
    // and not keep the display on.
    this.#activeSessionCount = Math.max(0, this.#activeSessionCount - 1);
    this.update();
  }

  /** Call this when the setting has changed. */
  update(): void {
    const shouldBlock = this.#activeSessionCount > 0 && this.#isWanted();
    if (shouldBlock === this.#isBlocking) return;
    this.#isBlocking = shouldBlock;
    mainLog.info(`${shouldBlock ? 'Started' : 'Stopped'} power save blocker`);
    this.#shell.keepAwake(shouldBlock).catch((error: unknown) => mainLog.warn('Failed to reach the desktop:', error));
  }

  #isWanted(): boolean {
    try {
      return getKeepAwakeWhileRunning();
    } catch (error) {
      mainLog.warn('Failed to read the setting, the display stays as it is:', error);
      // While turns are running, returning the present state makes `update` change nothing.
      return this.#isBlocking;
    }
  }
}
