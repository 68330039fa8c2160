/** The work that runs under a key, begun now if none does: all who ask while it runs share one result. */
export function joinRunning<Value>(
  running: Map<string, Promise<Value>>,
  key: string,
  begin: () => Promise<Value>,
): Promise<Value> {
  const work = running.get(key) ?? begin().finally(() => running.delete(key));
  running.set(key, work);
  return work;
}
