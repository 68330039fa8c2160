// Typed text is saved when the user pauses. This module keeps the saves that are still waiting, so that they can run
// before the page closes.

const SAVE_DELAY_MS = 500;
/** Text is saved after this time even if the user types without a pause, so that a crash loses only the last words. */
const LONGEST_DELAY_MS = 2000;

type Save = () => Promise<unknown>;

/**
 * The saves that wait for a pause in typing. Each form and each draft has a key of its own. A newer save replaces the
 * waiting one with the same key.
 */
const waiting = new Map<unknown, { timer: number; save: Save; since: number }>();
/** The saves that have begun but not ended, by the same keys. */
const running = new Map<unknown, Promise<unknown>>();

export function saveSoon(key: unknown, save: Save): void {
  const now = performance.now();
  const { timer: earlierTimer, since = now } = waiting.get(key) ?? {};
  clearTimeout(earlierTimer);
  const delay = Math.min(SAVE_DELAY_MS, since + LONGEST_DELAY_MS - now);
  waiting.set(key, { timer: window.setTimeout(() => void saveNow(key), delay), save, since });
}

export function isWaiting(key: unknown): boolean {
  return waiting.has(key);
}

/**
 * Runs the waiting save with this key immediately, if there is one. Resolves when no save with this key is running any
 * more. If the save fails, it keeps waiting, and the next call of this function repeats it. The `save` function itself
 * must report the failure.
 */
export async function saveNow(key: unknown): Promise<void> {
  const due = waiting.get(key);
  if (!due) return void (await running.get(key));
  clearTimeout(due.timer);
  waiting.delete(key);
  const saved = due.save().catch(() => {
    if (!waiting.has(key)) waiting.set(key, { ...due, since: performance.now() });
  });
  const allSaved = Promise.all([running.get(key), saved]);
  running.set(key, allSaved);
  await allSaved;
  if (running.get(key) === allSaved) running.delete(key);
}

/** Runs all waiting saves. Resolves when these and the ones that were already running have ended. */
export async function saveAll(): Promise<void> {
  for (const key of waiting.keys()) void saveNow(key);
  await Promise.all(running.values());
}

/**
 * The functions that were passed to `beforePageEnds`. For example, an open dialog registers a function that saves its
 * text, because the user can no longer press its button when the page closes.
 */
const endings = new Set<() => void>();

/** Calls `finish` before the page closes. Returns a function that cancels this. */
export function beforePageEnds(finish: () => void): () => void {
  endings.add(finish);
  return () => void endings.delete(finish);
}

/** Saves everything that was typed. Call this before the page closes. */
export function finishTyping(): Promise<void> {
  for (const finish of [...endings]) finish();
  // Removes the focus from the text field. This completes a word in the input method, and some fields are saved only
  // when they lose the focus.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  return saveAll();
}
