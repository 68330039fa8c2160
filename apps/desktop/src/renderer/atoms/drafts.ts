import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { z } from 'zod';
import { withoutHidden } from '@/lib/hidden-characters.ts';
import * as storage from '@/lib/local-storage.ts';
import { isWaiting, saveNow, saveSoon } from '@/lib/waiting-saves.ts';
import type { FileAttachment } from '../../shared/types.ts';
import { getSessionMeta } from './sessions.ts';
import { store } from './store.ts';

/** A message that is not sent yet. Only its text is stored. */
export interface Draft {
  text: string;
  attachments: FileAttachment[];
}

const EMPTY_DRAFT: Draft = { text: '', attachments: [] };
const POPOVER = 'edit ';

/** By session id, or by that of an edit popover. Only for reading: the functions below change it. */
export const draftAtomFamily = atomFamily((id: string) =>
  atom(
    isOfPopover(id) ? { ...EMPTY_DRAFT, text: storage.get(storage.KEYS.unsentForm, z.string(), '', id) } : EMPTY_DRAFT,
  ),
);

/** By session id: texts that were taken out to be sent. Until one has arrived, it is stored in front of the draft. */
const beingSent = new Map<string, string[]>();
/** The sessions whose drafts have changed since the stored ones were asked for. */
const typedIn = new Set<string>();
/** Carries each change of a session's draft to the other windows, so that all of them show the same. */
let otherWindows: BroadcastChannel | undefined;

type SharedChange = [sessionId: string, change: Partial<Draft>];

/** Once, when the window starts. */
export function shareDrafts(): void {
  otherWindows = new BroadcastChannel('drafts');
  otherWindows.addEventListener('message', ({ data: [id, change] }: MessageEvent<SharedChange>) => {
    if (!getSessionMeta(id)) return;
    typedIn.add(id);
    store.set(draftAtomFamily(id), (draft) => ({ ...draft, ...change }));
    // The other window stores the draft, but does not know what this one is sending.
    if (beingSent.has(id)) saveSoon(subjectOf(id), () => save(id));
  });
}

/** The popover makes its session only when a message is sent: until then the page keeps the draft. */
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

/** Empties the draft for a send. The other windows keep attachments that this one does not have. */
export function takeDraft(id: string): Draft {
  const draft = store.get(draftAtomFamily(id));
  if (draft.text && getSessionMeta(id)) beingSent.set(id, [...(beingSent.get(id) ?? []), draft.text]);
  updateDraft(id, () => (draft.attachments.length > 0 ? EMPTY_DRAFT : { text: '' }));
  return draft;
}

/** A message has been accepted, from this window or another one: its text is no draft any more. */
export function forgetSentText(id: string, text: string): void {
  if (stopSending(id, text)) {
    // Not at once: the message may not be on the disk yet, and a crash must not lose both.
    saveSoon(subjectOf(id), () => save(id));
  } else if (!typedIn.has(id) && getDraft(id).trim() === text.trim()) {
    // This window has read the stored drafts while another one was sending.
    store.set(draftAtomFamily(id), (draft) => ({ ...draft, text: '' }));
  }
}

/** Puts back what could not be sent, in front of what was typed since. */
export function restoreDraft(id: string, unsent: Draft): void {
  stopSending(id, unsent.text);
  updateDraft(id, ({ text, attachments }) => ({
    text: [unsent.text, text].filter(Boolean).join('\n'),
    attachments: [...unsent.attachments, ...attachments],
  }));
}

/** Shows the stored texts, except where the user has typed in the meantime. */
export async function loadDrafts(): Promise<void> {
  typedIn.clear();
  beingSent.clear(); // they belong to the former workspace, whose events this window no longer gets
  try {
    const stored = new Map(Object.entries(await window.appBridge.getAllDrafts()));
    for (const id of new Set([...stored.keys(), ...draftAtomFamily.getParams()])) {
      // A link may have brought it.
      const text = withoutHidden(stored.get(id) ?? '');
      if (typedIn.has(id) || isWaiting(subjectOf(id)) || text === getDraft(id)) continue;
      store.set(draftAtomFamily(id), (draft) => ({ ...draft, text }));
    }
  } catch (error) {
    console.error('Failed to load the drafts:', error);
  }
}

/** For a session that is gone. */
export function dropDraft(id: string): void {
  const isStored = beingSent.delete(id) || isWaiting(subjectOf(id)) || getDraft(id) !== '';
  store.set(draftAtomFamily(id), EMPTY_DRAFT);
  if (isStored) saveAtOnce(id);
  draftAtomFamily.remove(id);
}

const subjectOf = (id: string) => `draft of ${id}`;

/** Returns false when the text was not being sent. */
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
