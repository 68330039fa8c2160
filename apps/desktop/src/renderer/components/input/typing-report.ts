import { useEffect } from 'react';
import { getSessionMeta } from '@/atoms/sessions.ts';
import { beforePageEnds } from '@/lib/waiting-saves.ts';

// Tells the main process in which session the user is typing, so that it can start the agent's runtime before the
// message is sent.

/** While the user types, the report is repeated after this time. */
const REPEAT_MS = 10_000;

let reported: { sessionId: string; time: number } | undefined;

/** Call this with the whole text after each change that the user makes. */
export function reportTyping(sessionId: string, text: string): void {
  if (!text.trim()) return reportTypingEnd(sessionId);
  const isRecent = reported?.sessionId === sessionId && performance.now() - reported.time < REPEAT_MS;
  if (isRecent || !getSessionMeta(sessionId)) return;
  reported = { sessionId, time: performance.now() };
  void window.appBridge.setTyping(sessionId, true);
}

/** Call this before the text is sent. The main process is not told, because it needs the runtime for the message. */
export function forgetTyping(): void {
  reported = undefined;
}

/** Reports the end of the typing when the user leaves the session or closes the window. */
export function useTypingEnd(sessionId: string): void {
  useEffect(() => {
    const end = () => reportTypingEnd(sessionId);
    const cancel = beforePageEnds(end);
    return () => {
      cancel();
      end();
    };
  }, [sessionId]);
}

function reportTypingEnd(sessionId: string): void {
  if (reported?.sessionId !== sessionId) return;
  reported = undefined;
  void window.appBridge.setTyping(sessionId, false);
}
