/**
 * Calls `onChange` when the size of the window changes. Returns a function that stops this, as `useSyncExternalStore`
 * requires.
 */
export function watchWindowSize(onChange: () => void): () => void {
  window.addEventListener('resize', onChange);
  return () => window.removeEventListener('resize', onChange);
}
