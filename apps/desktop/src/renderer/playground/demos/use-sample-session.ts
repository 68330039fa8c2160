import { useAtomValue } from 'jotai';
import { useEffect, useLayoutEffect } from 'react';
import { takeDraft } from '@/atoms/drafts.ts';
import { dropUltrathink } from '@/atoms/session-options.ts';
import { addSession, type SessionMeta, sessionMetaAtomFamily, updateSessionById } from '@/atoms/sessions.ts';
import type { Session } from '../../../shared/types.ts';
import { sampleSession } from '../samples/workspace.ts';

/**
 * Puts a fresh session into the store, where the real components read and change it. Its `fields` are written again
 * whenever they are another object.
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

/** What was typed goes with the preview. */
export function useFreshDraft(id: string): void {
  useEffect(() => () => void takeDraft(id), [id]);
}
