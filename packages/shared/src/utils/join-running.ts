/** Starts an operation, unless one with the same key is running. Callers with the same key share the result. */
export function joinRunning<Value>(
  running: Map<string, Promise<Value>>,
  key: string,
  begin: () => Promise<Value>,
): Promise<Value> {
  const work = running.get(key) ?? begin().finally(() => running.delete(key));
  running.set(key, work);
  return work;
}
