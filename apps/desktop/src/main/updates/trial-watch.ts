import { Worker } from 'node:worker_threads';

/** Much longer than the slowest start, because a version that exceeds it is never offered again. */
const START_LIMIT_MS = 120_000;

/**
 * Kills this process unless the returned function is called in time. The launcher then starts the former version. The
 * timer runs in a thread of its own, because the main thread may hang.
 */
export function watchTrial(limit = START_LIMIT_MS): () => Promise<unknown> {
  const watch = new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${limit})`, { eval: true });
  watch.unref();
  return () => watch.terminate();
}
