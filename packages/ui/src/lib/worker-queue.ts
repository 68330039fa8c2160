/** A worker without requests ends after this time, because it uses some 10 MB. */
const REST_MS = 30_000;

/**
 * Runs requests in a worker, one after the other, and ends a worker that takes too long. Used for work that can be very
 * slow for some texts.
 */
export class WorkerQueue<Request, Answer> {
  readonly #timeLimitMs: number;
  readonly #createWorker: () => Worker;
  #worker: Worker | undefined;
  #rest: ReturnType<typeof setTimeout> | undefined;
  #last: Promise<unknown> = Promise.resolve();

  constructor(timeLimitMs: number, createWorker: () => Worker) {
    this.#timeLimitMs = timeLimitMs;
    this.#createWorker = createWorker;
  }

  /**
   * Returns the worker's answer. The function `request` is called only when the worker is free. The result is undefined
   * if the signal was aborted before that.
   */
  ask(request: () => Request, signal: AbortSignal): Promise<Answer | undefined> {
    const answer = this.#last.then(() => (signal.aborted ? undefined : this.#run(request)));
    // The caller of `ask` handles a failure. Here a failure must not stop the next request.
    this.#last = answer.catch(() => undefined);
    return answer;
  }

  async #run(request: () => Request): Promise<Answer> {
    clearTimeout(this.#rest);
    const worker = (this.#worker ??= this.#createWorker());
    const settled = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      return await new Promise<Answer>((resolve, reject) => {
        const { signal } = settled;
        worker.addEventListener('message', ({ data }) => resolve(data), { signal });
        worker.addEventListener('error', ({ message }) => reject(new Error(message)), { signal });
        timer = setTimeout(() => reject(new Error('The text takes too long')), this.#timeLimitMs);
        worker.postMessage(request(), []);
      });
    } catch (error) {
      this.#endWorker();
      throw error;
    } finally {
      settled.abort();
      clearTimeout(timer);
      this.#rest = setTimeout(() => this.#endWorker(), REST_MS);
    }
  }

  #endWorker(): void {
    this.#worker?.terminate();
    this.#worker = undefined;
  }
}
