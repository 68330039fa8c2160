import { useEffect, useState } from 'react';
import { ensureSessionMessagesLoaded, getSessionMeta } from '@/atoms/sessions.ts';

/** The duration of the CSS animation `chat-leave`, with which a conversation disappears. */
const FADE_MS = 100;

/** Returns the session whose turns are drawn. After a switch, this is the previous session until it has faded out. */
export function useShownSession(sessionId: string): string {
  const [shownId, setShownId] = useState(sessionId);
  const isAtOnce =
    shownId !== sessionId && (!getSessionMeta(shownId) || matchMedia('(prefers-reduced-motion: reduce)').matches);
  if (isAtOnce) setShownId(sessionId);

  useEffect(() => {
    if (shownId === sessionId) return undefined;
    // The messages load during the fade. If this fails, the chat tries again and shows the error.
    ensureSessionMessagesLoaded(sessionId).catch(() => undefined);
    const timer = setTimeout(() => setShownId(sessionId), FADE_MS);
    return () => clearTimeout(timer);
  }, [shownId, sessionId]);
  return isAtOnce ? sessionId : shownId;
}
