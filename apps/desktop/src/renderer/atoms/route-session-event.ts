import { toast } from 'sonner';
import { type EventOfSession, processEvent } from '@/event-processor/processor.ts';
import { reportAgentError } from '@/lib/crash-reports.ts';
import { reportFailure } from '@/lib/failure.ts';
import { getSessionTitle } from '@/lib/session-title.ts';
import type { SessionEvent } from '../../shared/types.ts';
import { forgetSentText, leaveDraft } from './drafts.ts';
import { dropEdits, notesEditsAtomFamily } from './edits.ts';
import { dropQuestions, queueQuestion } from './questions.ts';
import { selectedIdsAtom, selection } from './selection.ts';
import { confirmMessage, takeBackMessage } from './send-message.ts';
import { dropUltrathink } from './session-options.ts';
import {
  ensureSessionMessagesLoaded,
  getSessionMeta,
  reloadSessionMessages,
  removeSession,
  sessionMetaMapAtom,
  sessionsLoadedAtom,
  updateSessionById,
} from './sessions.ts';
import { store } from './store.ts';

/**
 * Applies an event from the main process to the sessions in the page. Before the session list has arrived, events are
 * ignored. The list will include their changes, because the main process sends events and answers in order.
 */
export function routeSessionEvent(event: SessionEvent): void {
  if (!('sessionId' in event) || !store.get(sessionsLoadedAtom)) return;
  const { type, sessionId } = event;
  const isCascade = type === 'session_deleted_cascade' || type === 'session_archived_cascade';
  const ids = isCascade ? [...childrenOf(sessionId), sessionId] : [sessionId];
  if (type === 'session_deleted' || type === 'session_deleted_cascade') {
    // A missing folder may return, and then the notes are saved.
    if (type === 'session_deleted' && event.isFolderMissing) reportMissingFolder(sessionId);
    else for (const id of ids) dropEdits(notesEditsAtomFamily(id));
    return ids.forEach(forgetSession);
  }

  if (!getSessionMeta(sessionId)) return fetchSession(sessionId);
  for (const id of ids) updateSessionById(id, (session) => processEvent(session, event));
  handleEffects(event);
}

function handleEffects(event: EventOfSession): void {
  switch (event.type) {
    case 'permission_request':
      return queueQuestion(event.request);
    case 'permission_resolved':
      return dropQuestions(event.sessionId, event.requestId);
    case 'user_message':
      // For a queued message, this event arrives twice: when the message is accepted, and when the agent starts to
      // process it. The second event must not remove the text from the draft again.
      if (event.status !== 'processing') forgetSentText(event.sessionId, event.message.content);
      return confirmMessage(event.optimisticMessageId);
    case 'error':
      takeBackMessage(event.sessionId, event.refusedMessageId);
      return reportAgentError(event.sessionId, event.error);
    case 'typed_error':
      return reportAgentError(event.sessionId, event.error);
    case 'conversation_changed':
      return reportLoading(event.sessionId, reloadSessionMessages(event.sessionId));
    case 'save_failed':
      return reportFailure(
        `${event.subject === 'draft' ? '下書き' : 'セッション'}をディスクに保存できませんでした`,
        new Error(event.error),
      );
    case 'complete':
      dropQuestions(event.sessionId);
  }
}

/** Explains why the session disappears from the list. If many disappear at once, they share one toast. */
function reportMissingFolder(id: string): void {
  const session = getSessionMeta(id);
  if (!session || session.hidden) return;
  toast.warning('セッションのフォルダがなくなりました', {
    id: 'missing-session-folder',
    description: `フォルダを元に戻すと、「${getSessionTitle(session)}」がまた一覧に表示されます。`,
  });
}

/** Loads a session that the page does not have yet, because another window, a hook or an agent has created it. */
function fetchSession(id: string): void {
  reportLoading(id, ensureSessionMessagesLoaded(id));
}

function reportLoading(id: string, loading: Promise<unknown>): void {
  loading.catch((error: unknown) => console.error(`Failed to load session ${id}:`, error));
}

function forgetSession(id: string): void {
  leaveDraft(id);
  dropQuestions(id);
  dropUltrathink(id);
  if (store.get(selectedIdsAtom).has(id)) selection.removeFromSelection([id]);
  removeSession(id);
}

function childrenOf(parentId: string): string[] {
  return [...store.get(sessionMetaMapAtom).values()]
    .filter(({ parentSessionId }) => parentSessionId === parentId)
    .map(({ id }) => id);
}
