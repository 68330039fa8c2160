import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { FileAttachment } from '../../shared/types.ts';
import { getSessionMeta } from './sessions.ts';
import { store } from './store.ts';

/** What is not sent yet. Only its text outlives the page. */
export interface Draft {
  text: string;
  attachments: FileAttachment[];
}

export const DRAFT_SAVE_DEBOUNCE_MS = 500;

const EMPTY_DRAFT: Draft = { text: '', attachments: [] };

/** By session id; under any other id, a draft is not saved. To be read: the functions below change it. */
export const draftAtomFamily = atomFamily((_id: string) => atom(EMPTY_DRAFT));

const saveTimers = new Map<string, ReturnType<typeof setTimeout>>();
/** Typed in since the stored drafts were asked for. */
const typedIn = new Set<string>();

export function getDraft(id: string): string {
  return store.get(draftAtomFamily(id)).text;
}

export function updateDraft(id: string, change: (draft: Draft) => Partial<Draft>): void {
  const before = store.get(draftAtomFamily(id));
  const draft = { ...before, ...change(before) };
  store.set(draftAtomFamily(id), draft);
  if (draft.text === before.text || !getSessionMeta(id)) return;
  typedIn.add(id);
  clearTimeout(saveTimers.get(id));
  saveTimers.set(
    id,
    setTimeout(() => void save(id), DRAFT_SAVE_DEBOUNCE_MS),
  );
}

export function setDraftText(id: string, text: string): void {
  updateDraft(id, () => ({ text }));
}

/** Empties the draft for a send. Saved at once: what was sent must not come back as unsent. */
export function takeDraft(id: string): Draft {
  const draft = store.get(draftAtomFamily(id));
  updateDraft(id, () => EMPTY_DRAFT);
  if (saveTimers.has(id)) void save(id);
  return draft;
}

/** Puts back what could not be sent, in front of what was typed since. */
export function restoreDraft(id: string, unsent: Draft): void {
  updateDraft(id, ({ text, attachments }) => ({
    text: [unsent.text, text].filter(Boolean).join('\n'),
    attachments: [...unsent.attachments, ...attachments],
  }));
}

/** Saves what waits to be saved. Never fails. */
export async function flushDrafts(): Promise<void> {
  await Promise.all([...saveTimers.keys()].map(save));
}

/** Takes over the stored texts, except where the user was quicker. */
export async function loadDrafts(): Promise<void> {
  typedIn.clear();
  try {
    const stored = new Map(Object.entries(await window.appBridge.getAllDrafts()));
    for (const id of new Set([...stored.keys(), ...draftAtomFamily.getParams()])) {
      const text = stored.get(id) ?? '';
      if (typedIn.has(id) || saveTimers.has(id) || text === getDraft(id)) continue;
      store.set(draftAtomFamily(id), (draft) => ({ ...draft, text }));
    }
  } catch (error) {
    console.error('Failed to load the drafts:', error);
  }
}

/** For a session that is gone. */
export function dropDraft(id: string): void {
  const isStored = saveTimers.has(id) || getDraft(id) !== '';
  store.set(draftAtomFamily(id), EMPTY_DRAFT);
  if (isStored) void save(id);
  draftAtomFamily.remove(id);
}

async function save(id: string): Promise<void> {
  clearTimeout(saveTimers.get(id));
  saveTimers.delete(id);
  try {
    await window.appBridge.setDraft(id, getDraft(id));
  } catch (error) {
    console.error('Failed to save a draft:', error);
  }
}
