import { Worker } from 'node:worker_threads';

/**
 * How long the start of a new version may take. The limit is much longer than the slowest start, because a version that
 * exceeds it is never started again.
 */
const START_LIMIT_MS = 120_000;

/**
 * Kills this process if the start of a new version takes too long. The launcher then starts the former version. Call
 * the returned function when the start has succeeded. The timer runs in another thread, because the main thread may be
 * blocked.
 */
export function watchTrial(limit = START_LIMIT_MS): () => Promise<unknown> {
  const watch = new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${limit})`, { eval: true });
  watch.unref();
  return () => watch.terminate();
}
