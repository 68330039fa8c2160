import { afterEach, expect, test, vi } from 'vitest';
import { WorkerQueue } from './worker-queue.ts';

afterEach(() => vi.useRealTimers());

test('an idle worker ends, a busy one does not, and the next request starts a new one', async () => {
  vi.useFakeTimers();
  const workers: StandInWorker[] = [];
  const queue = new WorkerQueue<number, string>(60_000, () => {
    const worker = new StandInWorker();
    workers.push(worker);
    return worker;
  });
  const ask = async (durationMs: number) => {
    const answer = queue.ask(() => durationMs, new AbortController().signal);
    await vi.advanceTimersByTimeAsync(durationMs);
    return answer;
  };

  expect(await ask(1000)).toBe('done after 1000');
  await vi.advanceTimersByTimeAsync(25_000);
  // This request starts 25 seconds into the 30-second rest and cancels it. Otherwise the worker
  // would end 5 seconds into these 50.
  expect(await ask(50_000)).toBe('done after 50000');
  expect(workers.map(({ hasEnded }) => hasEnded)).toEqual([false]);

  await vi.advanceTimersByTimeAsync(31_000);
  expect(workers.map(({ hasEnded }) => hasEnded)).toEqual([true]);
  expect(await ask(1000)).toBe('done after 1000');
  expect(workers.map(({ hasEnded }) => hasEnded)).toEqual([true, false]);
});

/** Answers after as many milliseconds as the request says. */
class StandInWorker extends EventTarget implements Worker {
  onerror = null;
  onmessage = null;
  onmessageerror = null;
  hasEnded = false;

  postMessage(durationMs: number): void {
    setTimeout(() => {
      // Its timer outlives `terminate`, so an ended worker has to stay silent here.
      if (!this.hasEnded) this.dispatchEvent(new MessageEvent('message', { data: `done after ${durationMs}` }));
    }, durationMs);
  }

  terminate(): void {
    this.hasEnded = true;
  }
}
