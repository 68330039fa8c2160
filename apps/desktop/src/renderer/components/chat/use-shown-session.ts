import { useEffect, useState } from 'react';
import { ensureSessionMessagesLoaded, getSessionMeta } from '@/atoms/sessions.ts';

/** As long as `.chat-leave` takes. */
const FADE_MS = 100;

/** The session whose turns are drawn: after a switch, the one before for as long as it fades out. */
export function useShownSession(sessionId: string): string {
  const [shownId, setShownId] = useState(sessionId);
  const isAtOnce =
    shownId !== sessionId && (!getSessionMeta(shownId) || matchMedia('(prefers-reduced-motion: reduce)').matches);
  if (isAtOnce) setShownId(sessionId);

  useEffect(() => {
    if (shownId === sessionId) return undefined;
    // The messages come meanwhile. After a failure the chat asks again, and says what went wrong.
    ensureSessionMessagesLoaded(sessionId).catch(() => undefined);
    const timer = setTimeout(() => setShownId(sessionId), FADE_MS);
    return () => clearTimeout(timer);
  }, [shownId, sessionId]);
  return isAtOnce ? sessionId : shownId;
}
