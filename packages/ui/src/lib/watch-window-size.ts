/** For `useSyncExternalStore`. Answers what ends it. */
export function watchWindowSize(onChange: () => void): () => void {
  window.addEventListener('resize', onChange);
  return () => window.removeEventListener('resize', onChange);
}
