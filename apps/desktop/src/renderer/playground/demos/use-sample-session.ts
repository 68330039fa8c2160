import { useAtomValue } from 'jotai';
import { useEffect, useLayoutEffect } from 'react';
import { takeDraft } from '@/atoms/drafts.ts';
import { dropUltrathink } from '@/atoms/session-options.ts';
import { addSession, type SessionMeta, sessionMetaAtomFamily, updateSessionById } from '@/atoms/sessions.ts';
import type { Session } from '../../../shared/types.ts';
import { sampleSession } from '../samples/workspace.ts';

/**
 * Adds a sample session to the store, because the real components read and change their session there. When `fields` is
 * another object than before, its values are written to the session again.
 */
export function useSampleSession(id: string, fields?: Partial<Session>): SessionMeta | null {
  useLayoutEffect(() => {
    addSession(sampleSession(id));
    return () => dropUltrathink(id);
  }, [id]);
  useLayoutEffect(() => fields && updateSessionById(id, fields), [id, fields]);
  useFreshDraft(id);
  return useAtomValue(sessionMetaAtomFamily(id));
}

/** Deletes the draft of a message when the preview is removed, so that the next preview starts empty. */
export function useFreshDraft(id: string): void {
  useEffect(() => () => void takeDraft(id), [id]);
}
