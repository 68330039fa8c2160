/*
 * Serves the statuses, labels and views that are stored under a workspace's root folder. Each
 * handler turns the workspace's id into that folder first, so an unknown id fails before anything
 * is read or written. Changes to labels and views are saved first and then announced to all
 * windows.
 */
import { createLabel, deleteLabel } from '@zorva-agent/shared/labels/operations';
import { CreateLabelInputSchema, listLabels } from '@zorva-agent/shared/labels/storage';
import { listStatuses, reorderStatuses } from '@zorva-agent/shared/statuses';
import { listViews, saveViews, viewSchema } from '@zorva-agent/shared/views/storage';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { stripLabelFromSessions } from '../sessions/orphans.ts';
import { getWorkspaceOrThrow, taking, text, texts } from './arguments.ts';
import type { Handlers, Services } from './types.ts';

const workspaceOf = (workspaceId: string) => getWorkspaceOrThrow(workspaceId, 'Workspace not found');
const rootOf = (workspaceId: string) => workspaceOf(workspaceId).rootPath;

/** Handles the requests for statuses, labels and views, with which a workspace orders its sessions. */
export function orderingHandlers({ sessions, windows }: Services) {
  // Goes to the windows of all workspaces, so it carries the id of the one that has changed.
  const tellOfLabels = (workspaceId: string) => windows.broadcastToAll(IPC_CHANNELS.LABELS_CHANGED, workspaceId);
  return {
    [IPC_CHANNELS.STATUSES_LIST]: taking([text], (_, workspaceId) => listStatuses(rootOf(workspaceId))),
    // Does not inform the windows of the new order, because the watcher of the statuses file does this.
    [IPC_CHANNELS.STATUSES_REORDER]: taking([text, texts], (_, workspaceId, orderedIds) =>
      reorderStatuses(rootOf(workspaceId), orderedIds),
    ),

    [IPC_CHANNELS.LABELS_LIST]: taking([text], (_, workspaceId) => listLabels(rootOf(workspaceId))),
    [IPC_CHANNELS.LABELS_CREATE]: taking([text, CreateLabelInputSchema], (_, workspaceId, input) => {
      // The label must be stored before the windows hear of it, because they may ask for the list
      // at once.
      const label = createLabel(rootOf(workspaceId), input);
      tellOfLabels(workspaceId);
      return label;
    }),
    [IPC_CHANNELS.LABELS_DELETE]: taking([text, text], async (_, workspaceId, labelId) => {
      const { id, rootPath } = workspaceOf(workspaceId);
      // `deleteLabel` runs first, as an argument, and its result tells which labels to remove from
      // the sessions. If it throws, no session is touched. The windows are told only after the
      // sessions have been updated, so they do not reload sessions that still carry the label.
      const stripped = await stripLabelFromSessions(sessions, id, deleteLabel(rootPath, labelId));
      tellOfLabels(workspaceId);
      return { stripped };
    }),

    [IPC_CHANNELS.VIEWS_LIST]: taking([text], (_, workspaceId) => listViews(rootOf(workspaceId))),
    [IPC_CHANNELS.VIEWS_SAVE]: taking([text, z.array(viewSchema)], (_, workspaceId, views) => {
      saveViews(rootOf(workspaceId), views);
      // Saved views are announced on the same channel as labels, so a listener for that channel
      // must expect both.
      tellOfLabels(workspaceId);
    }),
  } satisfies Partial<Handlers>;
}
