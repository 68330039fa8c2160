/** For `useSyncExternalStore`. Returns a function that ends the watch. */
export function watchWindowSize(onChange: () => void): () => void {
  window.addEventListener('resize', onChange);
  return () => window.removeEventListener('resize', onChange);
}
