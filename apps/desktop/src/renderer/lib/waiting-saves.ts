// Typed text is saved when the user pauses. This module keeps the saves that are still waiting, so that they can run
// before the page closes.

const SAVE_DELAY_MS = 500;

type Save = () => Promise<unknown>;

/**
 * The saves that wait for a pause in typing. The key is the subject of a save, such as a form. A newer save replaces an
 * older one with the same subject.
 */
const waiting = new Map<unknown, { timer: number; save: Save }>();
const running = new Set<Promise<unknown>>();

export function saveSoon(subject: unknown, save: Save): void {
  clearTimeout(waiting.get(subject)?.timer);
  waiting.set(subject, { timer: window.setTimeout(() => void saveNow(subject), SAVE_DELAY_MS), save });
}

export function isWaiting(subject: unknown): boolean {
  return waiting.has(subject);
}

/**
 * Runs the subject's waiting save immediately, if there is one. A save that fails reports the failure itself, and is
 * tried again at the next call.
 */
export async function saveNow(subject: unknown): Promise<void> {
  const due = waiting.get(subject);
  if (!due) return;
  clearTimeout(due.timer);
  waiting.delete(subject);
  const saved = due.save().catch(() => {
    if (!waiting.has(subject)) waiting.set(subject, due);
  });
  running.add(saved);
  await saved;
  running.delete(saved);
}

/** Runs all waiting saves. Resolves when these and the ones that were already running have ended. */
export async function saveAll(): Promise<void> {
  for (const subject of waiting.keys()) void saveNow(subject);
  await Promise.all(running);
}

/** The functions from `beforePageEnds`. Open dialogs register them to save a text that is normally saved with a button. */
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
