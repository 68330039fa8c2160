/*
 * Translates a change in two steps: a command becomes the event that announces it, and an event
 * becomes the stored fields that it sets. A caller that has a command can pass the result of the
 * first function to the second. Renaming to 'Budget' gives a title_generated event with that
 * title, and then { name: 'Budget' }. Both functions work from their argument alone and change no
 * session themselves; the caller merges the fields.
 */
import type { SessionPersistentFields } from '@zorva-agent/core';
import type { ChangeCommand } from './session-commands.ts';
import type { EventContent } from './session-events.ts';

// What a command changes in a session. The main process stores it and tells the windows, and the page that sends the
// command shows it without waiting for them.

export function eventOfCommand(command: ChangeCommand): EventContent {
  // There is no default case, so under strict type checks a new kind of ChangeCommand does not
  // compile until it gets an event here.
  switch (command.type) {
    case 'flag':
      return { type: 'session_flagged' };
    case 'unflag':
      return { type: 'session_unflagged' };
    case 'archive':
      return { type: 'session_archived' };
    case 'unarchive':
      return { type: 'session_unarchived' };
    case 'rename':
      // A rename by hand uses the same event as a generated title. Both that event and
      // name_changed end up in the name field.
      return { type: 'title_generated', title: command.name };
    case 'setSessionStatus':
      return { type: 'session_status_changed', sessionStatus: command.state };
    case 'setLabels':
      return { type: 'labels_changed', labels: command.labels };
    case 'setPermissionMode':
      return { type: 'permission_mode_changed', permissionMode: command.mode };
    case 'setConnection':
      return { type: 'connection_changed', connectionSlug: command.connectionSlug };
    case 'setSources':
      return { type: 'sources_changed', enabledSourceSlugs: command.sourceSlugs };
    case 'updateWorkingDirectory':
      return { type: 'working_directory_changed', workingDirectory: command.dir };
  }
}

/** The stored fields that an event sets, whatever the session was before. */
export function changedFields(event: EventContent): Partial<SessionPersistentFields> {
  switch (event.type) {
    case 'title_generated':
      return { name: event.title };
    case 'name_changed':
      return { name: event.name };
    case 'working_directory_changed':
      return { workingDirectory: event.workingDirectory };
    case 'session_model_changed':
      // The event can carry null for the model, while the stored field uses undefined for a
      // missing one.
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
      // The time is read at the moment of the call and not taken from the event. Two calls for the
      // same event can therefore give different values.
      return { isArchived: true, archivedAt: Date.now() };
    case 'session_unarchived':
      // The key is present with the value undefined on purpose of the merge: spreading this object
      // over a session overwrites the old time, whereas a missing key would leave it in place.
      return { isArchived: false, archivedAt: undefined };
    case 'session_shared':
      return { sharedUrl: event.sharedUrl };
    case 'session_unshared':
      // Both fields are cleared here, although session_shared sets just the URL.
      return { sharedUrl: undefined, sharedId: undefined };
    default:
      // An event that sets no stored field gives an empty object, so merging it changes nothing.
      // Because of this default the compiler does not report a new event type that lacks a case,
      // so one that changes a stored field has to be added by hand.
      return {};
  }
}
