// What a person types is saved when the typing pauses. Until then it is listed here, so that it can be saved before the
// page ends.

const SAVE_DELAY_MS = 500;

type Save = () => Promise<unknown>;

/** By what is saved. A newer state replaces an older one. */
const waiting = new Map<unknown, { timer: number; save: Save }>();
const running = new Set<Promise<unknown>>();

export function saveSoon(subject: unknown, save: Save): void {
  clearTimeout(waiting.get(subject)?.timer);
  waiting.set(subject, { timer: window.setTimeout(() => void saveNow(subject), SAVE_DELAY_MS), save });
}

export function isWaiting(subject: unknown): boolean {
  return waiting.has(subject);
}

/** Does nothing when nothing waits. A save that rejects has reported its failure, and waits for the next occasion. */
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

/** Resolves when everything is saved, including saves that had already begun. */
export async function saveAll(): Promise<void> {
  for (const subject of waiting.keys()) void saveNow(subject);
  await Promise.all(running);
}

/** By open dialogs whose text is saved with a button. */
const endings = new Set<() => void>();

/** Calls `finish` when the page is about to end. Returns what cancels this. */
export function beforePageEnds(finish: () => void): () => void {
  endings.add(finish);
  return () => void endings.delete(finish);
}

/** Before the page ends. */
export function finishTyping(): Promise<void> {
  for (const finish of [...endings]) finish();
  // A word that the input method still holds is typed too, and some fields are read only when they are left.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  return saveAll();
}
