/** A worker holds some 10 MB. It stays while somebody reads from answer to answer, and ends in a window left alone. */
const REST_MS = 30_000;

/** For work that a text can make very slow. Does one request after the other, and ends a worker that takes too long. */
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

  /** Makes the request when its turn comes. Undefined when it has been aborted by then. */
  ask(request: () => Request, signal: AbortSignal): Promise<Answer | undefined> {
    const answer = this.#last.then(() => (signal.aborted ? undefined : this.#run(request)));
    // The caller hears of a failure.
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
