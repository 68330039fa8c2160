/*
 * Translates a session event into the session fields it sets, without looking at the session
 * itself.
 */
import type { SessionEvent } from '../../shared/types.ts';
import type { Change } from './messages.ts';

/**
 * The condition is always true, but it makes `Omit` apply to each member of the union. A plain
 * `Omit` would keep only the common fields, and the switch could not narrow by `type`.
 */
type WithoutId<Event> = Event extends unknown ? Omit<Event, 'sessionId'> : never;

/** The fields that an event sets whatever the session was before. A command sets them ahead of its event. */
export function changedFields(event: WithoutId<SessionEvent>): Change {
  switch (event.type) {
    case 'title_generated':
      return { name: event.title, isRegeneratingTitle: false };
    case 'title_regenerating':
      return { isRegeneratingTitle: event.isRegenerating };
    case 'async_operation':
      return { isAsyncOperationOngoing: event.isOngoing };
    case 'name_changed':
      return { name: event.name };
    case 'working_directory_changed':
      return { workingDirectory: event.workingDirectory };
    case 'session_model_changed':
      // A null model becomes undefined, so the field is cleared.
      return { model: event.model ?? undefined };
    case 'connection_changed':
      return { llmConnection: event.connectionSlug };
    case 'permission_mode_changed':
      return { permissionMode: event.permissionMode };
    case 'sources_changed':
      return { enabledSourceSlugs: event.enabledSourceSlugs };
    case 'labels_changed':
      return { labels: event.labels };
    case 'session_status_changed':
      return { sessionStatus: event.sessionStatus };
    case 'session_flagged':
      return { isFlagged: true };
    case 'session_unflagged':
      return { isFlagged: false };
    case 'session_archived':
    case 'session_archived_cascade':
      // The time comes from this page's clock, so two calls for the same archiving can differ
      // slightly.
      return { isArchived: true, archivedAt: Date.now() };
    case 'session_unarchived':
      return { isArchived: false, archivedAt: undefined };
    case 'session_shared':
      return { sharedUrl: event.sharedUrl };
    case 'session_unshared':
      // The keys are present with the value undefined, so spreading the result over a session
      // clears both.
      return { sharedUrl: undefined, sharedId: undefined };
    default:
      return {};
  }
}
