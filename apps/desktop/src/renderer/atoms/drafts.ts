import { withoutHidden } from '@zorva-agent/ui/lib/hidden-characters.ts';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { z } from 'zod';
import * as storage from '@/lib/local-storage.ts';
import { isWaiting, saveNow, saveSoon } from '@/lib/waiting-saves.ts';
import type { FileAttachment } from '../../shared/types.ts';
import { getSessionMeta } from './sessions.ts';
import { store } from './store.ts';

/** A message that the user has not sent yet. It is stored on the disk. */
export interface Draft {
  text: string;
  attachments: FileAttachment[];
}

const EMPTY_DRAFT: Draft = { text: '', attachments: [] };
const POPOVER = 'edit ';

/**
 * The drafts by the id of a session or an edit popover. Do not set these atoms directly, but use the functions below,
 * which also save the draft. The stored attachments are loaded when a composer shows the draft for the first time,
 * because they can have many megabytes.
 */
export const draftAtomFamily = atomFamily((id: string) => {
  if (isOfPopover(id)) {
    return atom<Draft>({ ...EMPTY_DRAFT, text: storage.get(storage.KEYS.unsentForm, z.string(), '', id) });
  }
  const draftAtom = atom(EMPTY_DRAFT);
  draftAtom.onMount = () => void loadAttachments(id);
  return draftAtom;
});

/** The sessions whose stored attachments have been loaded into their draft. */
const withAttachments = new Set<string>();

/**
 * For each session id, the texts that this window is sending. Until the main process accepts such a text, the stored
 * draft begins with it, so that a crash does not lose it.
 */
const beingSent = new Map<string, string[]>();
/**
 * The sessions whose drafts have changed since this window requested the stored drafts. For these sessions, the stored
 * draft is older, so it must not replace the one in the window.
 */
const changedDrafts = new Set<string>();
/** Sends each change of a session's draft to the other windows, so that all windows show the same draft. */
let otherWindows: BroadcastChannel | undefined;

type SharedChange = [sessionId: string, change: Partial<Draft>];

/** Starts the exchange of drafts with other windows. Call this once, when the window starts. */
export function shareDrafts(): void {
  otherWindows = new BroadcastChannel('drafts');
  otherWindows.addEventListener('message', ({ data: [id, change] }: MessageEvent<SharedChange>) => {
    if (!getSessionMeta(id)) return releaseAttachments(id);
    changedDrafts.add(id);
    if (change.attachments) withAttachments.add(id); // the list is complete, so nothing has to be loaded
    store.set(draftAtomFamily(id), (draft) => ({ ...draft, ...change }));
    // The other window has just stored this draft, but without the text that this window is still sending. Stores both
    // texts, so that a crash does not lose either.
    if (beingSent.has(id)) saveWithDelay(id);
  });
}

/**
 * The id of an edit popover's draft. The popover has no session until a message is sent, so its draft cannot have a
 * session's id.
 */
export const popoverDraftId = (popover: string) => `${POPOVER}${popover}`;
const isOfPopover = (id: string) => id.startsWith(POPOVER);

export function getDraft(id: string): string {
  return store.get(draftAtomFamily(id)).text;
}

function updateDraft(id: string, change: (draft: Draft) => Partial<Draft>): void {
  const before = store.get(draftAtomFamily(id));
  const changed = change(before);
  const draft = { ...before, ...changed };
  store.set(draftAtomFamily(id), draft);
  if (getSessionMeta(id)) otherWindows?.postMessage([id, changed] satisfies SharedChange);
  if (draft.text === before.text) return;
  if (isOfPopover(id)) return storage.set(storage.KEYS.unsentForm, draft.text, id);
  if (!getSessionMeta(id)) return;
  changedDrafts.add(id);
  saveWithDelay(id);
}

export function setDraftText(id: string, text: string): void {
  updateDraft(id, () => ({ text }));
}

/** The time in the id of the last attachment. Stored attachments are sorted by their ids, so each id gets a later time. */
let lastAttached = 0;

/** Adds an attachment to a draft, and stores it. It stays stored until it is removed, or until its message is accepted. */
export function addAttachment(id: string, file: FileAttachment): void {
  lastAttached = Math.max(Date.now(), lastAttached + 1);
  const attachment = { ...file, id: `${lastAttached}-${crypto.randomUUID()}` };
  updateDraft(id, ({ attachments }) => ({ attachments: [...attachments, attachment] }));
  storeAttachments(id, [attachment]);
}

export function removeAttachment(id: string, index: number): void {
  const removed = store.get(draftAtomFamily(id)).attachments[index];
  updateDraft(id, ({ attachments }) => ({ attachments: attachments.filter((attachment) => attachment !== removed) }));
  if (!removed?.id || !getSessionMeta(id)) return;
  window.appBridge
    .removeDraftAttachment(id, removed.id)
    .catch((error: unknown) => console.error('Failed to remove an attachment:', error));
}

/**
 * Returns the draft for sending, and clears it in all windows. If this window has no attachments, other windows keep
 * theirs, because these are not sent.
 */
export function takeDraft(id: string): Draft {
  const draft = store.get(draftAtomFamily(id));
  if (draft.text && getSessionMeta(id)) beingSent.set(id, [...(beingSent.get(id) ?? []), draft.text]);
  updateDraft(id, () => (draft.attachments.length > 0 ? EMPTY_DRAFT : { text: '' }));
  return draft;
}

/**
 * Removes the text of a message from the stored draft. Call this when the main process has accepted the message, from
 * this or another window.
 */
export function forgetSentText(id: string, text: string): void {
  if (stopSending(id, text)) {
    // Saves with a delay, because the accepted message may not be on the disk yet. A crash could otherwise lose both
    // the message and the draft.
    saveWithDelay(id);
  } else if (text && !changedDrafts.has(id) && getDraft(id).trim() === text.trim()) {
    // Another window was sending this draft when this window loaded it. So the draft still contains the sent message,
    // which is removed here.
    store.set(draftAtomFamily(id), EMPTY_DRAFT);
  }
}

/** Puts a message that could not be sent back into the draft, before any text that the user has typed since. */
export function restoreDraft(id: string, unsent: Draft): void {
  stopSending(id, unsent.text);
  updateDraft(id, ({ text, attachments }) => ({
    text: [unsent.text, text].filter(Boolean).join('\n'),
    attachments: joinAttachments(unsent.attachments, attachments),
  }));
  storeAttachments(id, unsent.attachments);
}

/** Loads the stored drafts. A draft that has changed since the request keeps its newer text. */
export async function loadDrafts(): Promise<void> {
  changedDrafts.clear();
  beingSent.clear(); // the texts belong to the previous workspace, whose events this window no longer receives
  try {
    const stored = new Map(Object.entries(await window.appBridge.getAllDrafts()));
    for (const id of new Set([...stored.keys(), ...draftAtomFamily.getParams()])) {
      if (isOfPopover(id)) continue;
      // The text may come from a link. Removes hidden characters, so that the user sees everything that they send.
      const text = withoutHidden(stored.get(id) ?? '');
      if (changedDrafts.has(id) || isWaiting(saveKeyOf(id)) || text === getDraft(id)) continue;
      store.set(draftAtomFamily(id), (draft) => ({ ...draft, text }));
    }
  } catch (error) {
    console.error('Failed to load the drafts:', error);
  }
}

/**
 * Call this when a session has disappeared. Its draft stays, because the session returns if its folder was only missing
 * for a moment. If the user has deleted the session, the main process deletes the stored draft.
 */
export function leaveDraft(id: string): void {
  void saveNow(saveKeyOf(id));
  releaseAttachments(id);
}

/** Frees the memory of a draft's attachments. They are loaded again when a composer shows the draft. */
function releaseAttachments(id: string): void {
  if (withAttachments.delete(id)) store.set(draftAtomFamily(id), (draft) => ({ ...draft, attachments: [] }));
}

async function loadAttachments(id: string): Promise<void> {
  if (withAttachments.has(id)) return;
  withAttachments.add(id);
  try {
    const stored = await window.appBridge.getDraftAttachments(id);
    if (stored.length === 0) return;
    store.set(draftAtomFamily(id), (draft) => ({
      ...draft,
      attachments: joinAttachments(stored, draft.attachments),
    }));
  } catch (error) {
    withAttachments.delete(id);
    console.error('Failed to load the attachments of a draft:', error);
  }
}

/** Stores attachments with a session's draft. If the disk is full, the main process keeps them and tries again. */
function storeAttachments(id: string, attachments: FileAttachment[]): void {
  if (!getSessionMeta(id)) return;
  for (const { id: attachmentId, ...file } of attachments) {
    if (!attachmentId) continue;
    window.appBridge
      .addDraftAttachment(id, { ...file, id: attachmentId })
      .catch((error: unknown) => console.error('Failed to store an attachment:', error));
  }
}

/** Joins two lists that may both contain the same attachment. */
function joinAttachments(first: FileAttachment[], second: FileAttachment[]): FileAttachment[] {
  return [...first.filter(({ id }) => !second.some((attachment) => attachment.id === id)), ...second];
}

const saveKeyOf = (id: string) => `draft of ${id}`;

/** Removes the text from the session's texts in `beingSent`. Returns false if it is not there. */
function stopSending(id: string, text: string): boolean {
  const texts = beingSent.get(id) ?? [];
  const at = texts.findIndex((sent) => sent.trim() === text.trim());
  if (at === -1) return false;
  if (texts.length === 1) beingSent.delete(id);
  else beingSent.set(id, texts.toSpliced(at, 1));
  return true;
}

function saveWithDelay(id: string): void {
  saveSoon(saveKeyOf(id), () => save(id));
}

async function save(id: string): Promise<void> {
  try {
    await window.appBridge.setDraft(id, [...(beingSent.get(id) ?? []), getDraft(id)].filter(Boolean).join('\n'));
  } catch (error) {
    console.error('Failed to save a draft:', error);
  }
}
