/**
 * Runs the work in the next frame, and returns a function that cancels it. Used for scrolling. Before the first paint, it
 * would force the browser to calculate the layout twice.
 */
export function inNextFrame(work: () => void): () => void {
  const frame = requestAnimationFrame(work);
  return () => cancelAnimationFrame(frame);
}
