import { Worker } from 'node:worker_threads';

/** Far beyond the slowest start: a version that is ended by it is never offered again. */
const START_LIMIT_MS = 120_000;

/**
 * Kills this process unless the answered function is called in time, so that the launcher starts the former version.
 * It waits in a thread of its own, since the main one may be what hangs.
 */
export function watchTrial(limit = START_LIMIT_MS): () => Promise<unknown> {
  const watch = new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${limit})`, { eval: true });
  watch.unref();
  return () => watch.terminate();
}
