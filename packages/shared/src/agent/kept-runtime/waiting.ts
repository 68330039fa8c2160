/** Rejects with the text if the work takes longer than the limit. The work itself continues. */
export async function within<Value>(limitMs: number, text: string, work: Promise<Value>): Promise<Value> {
  let timer: NodeJS.Timeout | undefined;
  const overdue = new Promise<never>((_, fail) => (timer = setTimeout(() => fail(new Error(text)), limitMs)));
  return Promise.race([work, overdue]).finally(() => clearTimeout(timer));
}

/** Returns a promise that is settled from outside. A rejection that nobody handles is ignored. */
export function deferred<Value = void>() {
  let resolve: (value: Value) => void = () => {};
  let reject: (reason: unknown) => void = () => {};
  const promise = new Promise<Value>((...settle) => ([resolve, reject] = settle));
  promise.catch(() => {});
  return { promise, resolve, reject };
}

export type Deferred<Value = void> = ReturnType<typeof deferred<Value>>;
