import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { z } from 'zod';
import { withoutHidden } from '@/lib/hidden-characters.ts';
import * as storage from '@/lib/local-storage.ts';
import { isWaiting, saveNow, saveSoon } from '@/lib/waiting-saves.ts';
import type { FileAttachment } from '../../shared/types.ts';
import { getSessionMeta } from './sessions.ts';
import { store } from './store.ts';

/** A message that has not been sent yet. Only its text is stored on the disk. */
export interface Draft {
  text: string;
  attachments: FileAttachment[];
}

const EMPTY_DRAFT: Draft = { text: '', attachments: [] };
const POPOVER = 'edit ';

/** The key is the id of a session or an edit popover. Do not set these atoms directly, but use the functions below. */
export const draftAtomFamily = atomFamily((id: string) =>
  atom(
    isOfPopover(id) ? { ...EMPTY_DRAFT, text: storage.get(storage.KEYS.unsentForm, z.string(), '', id) } : EMPTY_DRAFT,
  ),
);

/**
 * The texts that each session is sending. They stay in the stored draft, before its text, until the main process
 * accepts them.
 */
const beingSent = new Map<string, string[]>();
/** The sessions whose drafts have changed since the stored drafts were requested. */
const typedIn = new Set<string>();
/** Sends each change of a session's draft to the other windows, so that all windows show the same draft. */
let otherWindows: BroadcastChannel | undefined;

type SharedChange = [sessionId: string, change: Partial<Draft>];

/** Call this once, when the window starts. */
export function shareDrafts(): void {
  otherWindows = new BroadcastChannel('drafts');
  otherWindows.addEventListener('message', ({ data: [id, change] }: MessageEvent<SharedChange>) => {
    if (!getSessionMeta(id)) return;
    typedIn.add(id);
    store.set(draftAtomFamily(id), (draft) => ({ ...draft, ...change }));
    // The other window stores the draft without the text that this window is sending, so this window stores it again.
    if (beingSent.has(id)) saveSoon(subjectOf(id), () => save(id));
  });
}

/** An edit popover creates its session only when a message is sent. Until then, its draft has this id. */
export const popoverDraftId = (popover: string) => `${POPOVER}${popover}`;
const isOfPopover = (id: string) => id.startsWith(POPOVER);

export function getDraft(id: string): string {
  return store.get(draftAtomFamily(id)).text;
}

export function updateDraft(id: string, change: (draft: Draft) => Partial<Draft>): void {
  const before = store.get(draftAtomFamily(id));
  const changed = change(before);
  const draft = { ...before, ...changed };
  store.set(draftAtomFamily(id), draft);
  if (getSessionMeta(id)) otherWindows?.postMessage([id, changed] satisfies SharedChange);
  if (draft.text === before.text) return;
  if (isOfPopover(id)) return storage.set(storage.KEYS.unsentForm, draft.text, id);
  if (!getSessionMeta(id)) return;
  typedIn.add(id);
  saveSoon(subjectOf(id), () => save(id));
}

export function setDraftText(id: string, text: string): void {
  updateDraft(id, () => ({ text }));
}

/**
 * Returns the draft and clears it, because it is being sent. Other windows keep attachments that this window does not
 * have.
 */
export function takeDraft(id: string): Draft {
  const draft = store.get(draftAtomFamily(id));
  if (draft.text && getSessionMeta(id)) beingSent.set(id, [...(beingSent.get(id) ?? []), draft.text]);
  updateDraft(id, () => (draft.attachments.length > 0 ? EMPTY_DRAFT : { text: '' }));
  return draft;
}

/** Call this when the main process has accepted a message from any window. Removes its text from the stored draft. */
export function forgetSentText(id: string, text: string): void {
  if (stopSending(id, text)) {
    // Saves with a delay, because the message may not be on the disk yet. Otherwise a crash could lose both.
    saveSoon(subjectOf(id), () => save(id));
  } else if (!typedIn.has(id) && getDraft(id).trim() === text.trim()) {
    // This window loaded the stored draft while another window was sending it.
    store.set(draftAtomFamily(id), (draft) => ({ ...draft, text: '' }));
  }
}

/** Restores a message that could not be sent. Text that was typed since then comes after it. */
export function restoreDraft(id: string, unsent: Draft): void {
  stopSending(id, unsent.text);
  updateDraft(id, ({ text, attachments }) => ({
    text: [unsent.text, text].filter(Boolean).join('\n'),
    attachments: [...unsent.attachments, ...attachments],
  }));
}

/** Loads the stored drafts. Skips those in which the user has typed in the meantime. */
export async function loadDrafts(): Promise<void> {
  typedIn.clear();
  beingSent.clear(); // belongs to the previous workspace, whose events this window no longer receives
  try {
    const stored = new Map(Object.entries(await window.appBridge.getAllDrafts()));
    for (const id of new Set([...stored.keys(), ...draftAtomFamily.getParams()])) {
      // The text may come from a link.
      const text = withoutHidden(stored.get(id) ?? '');
      if (typedIn.has(id) || isWaiting(subjectOf(id)) || text === getDraft(id)) continue;
      store.set(draftAtomFamily(id), (draft) => ({ ...draft, text }));
    }
  } catch (error) {
    console.error('Failed to load the drafts:', error);
  }
}

/** Deletes the draft of a session that no longer exists. */
export function dropDraft(id: string): void {
  const isStored = beingSent.delete(id) || isWaiting(subjectOf(id)) || getDraft(id) !== '';
  store.set(draftAtomFamily(id), EMPTY_DRAFT);
  if (isStored) saveAtOnce(id);
  draftAtomFamily.remove(id);
}

const subjectOf = (id: string) => `draft of ${id}`;

/** Removes the text from those that are being sent. Returns false if it is not among them. */
function stopSending(id: string, text: string): boolean {
  const texts = beingSent.get(id) ?? [];
  const at = texts.findIndex((sent) => sent.trim() === text.trim());
  if (at === -1) return false;
  if (texts.length === 1) beingSent.delete(id);
  else beingSent.set(id, texts.toSpliced(at, 1));
  return true;
}

function saveAtOnce(id: string): void {
  saveSoon(subjectOf(id), () => save(id));
  void saveNow(subjectOf(id));
}

async function save(id: string): Promise<void> {
  try {
    await window.appBridge.setDraft(id, [...(beingSent.get(id) ?? []), getDraft(id)].filter(Boolean).join('\n'));
  } catch (error) {
    console.error('Failed to save a draft:', error);
  }
}
