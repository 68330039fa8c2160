/*
 * Lets pages read and change the unsent texts and attachments of sessions. The handlers check the
 * arguments and pass them on to `sessions`, which holds the drafts. Deleting a text means setting
 * it to an empty one.
 */
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { taking, text } from './arguments.ts';
import { attachmentId, draftAttachment } from './session-schemas.ts';
import type { Handlers, Services } from './types.ts';

export function draftHandlers({ sessions }: Services) {
  return {
    [IPC_CHANNELS.DRAFTS_GET]: taking([text], (_, sessionId) => sessions.drafts.getTexts()[sessionId] ?? null),
    [IPC_CHANNELS.DRAFTS_SET]: taking([text, text], (_, sessionId, draft) => sessions.setDraft(sessionId, draft)),
    [IPC_CHANNELS.DRAFTS_DELETE]: taking([text], (_, sessionId) => sessions.drafts.setText(sessionId, '')),
    [IPC_CHANNELS.DRAFTS_GET_ALL]: () => sessions.drafts.getTexts(),
    [IPC_CHANNELS.DRAFTS_GET_ATTACHMENTS]: taking([text], async (_, sessionId) => {
      const stored = await sessions.drafts.getAttachments(sessionId);
      // Stored attachments are checked again on reading. One that no longer fits the schema gives
      // undefined, then an empty array, and so drops out without failing the rest.
      return stored.flatMap((attachment) => draftAttachment.safeParse(attachment).data ?? []);
    }),
    [IPC_CHANNELS.DRAFTS_ADD_ATTACHMENT]: taking([text, draftAttachment], (_, ...args) =>
      sessions.drafts.addAttachment(...args),
    ),
    [IPC_CHANNELS.DRAFTS_REMOVE_ATTACHMENT]: taking([text, attachmentId], (_, sessionId, id) =>
      sessions.drafts.removeAttachments(sessionId, [id]),
    ),
  } satisfies Partial<Handlers>;
}
