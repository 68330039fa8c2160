import type { StatusConfig } from '@zorva-agent/core';
import { toFreeId } from '../utils/index.ts';
import { getDefaultStatusConfig, loadStatusConfig, saveStatusConfig } from './storage.ts';

// Each operation reads the list of statuses, changes it and writes the whole list. If an operation throws, the file is
// unchanged. After deleting a status, the caller has to update the sessions that used it.

type CreateStatusInput = Pick<StatusConfig, 'label' | 'color' | 'icon' | 'category'>;

export function createStatus(workspaceRoot: string, { label, color, icon, category }: CreateStatusInput): StatusConfig {
  return editStatuses(workspaceRoot, (statuses) => {
    const status = {
      id: toFreeId(label, 'status', new Set(statuses.map(({ id }) => id))),
      label,
      ...(color && { color }),
      ...(icon && { icon }),
      category,
      isFixed: false,
      isDefault: false,
      order: Math.max(-1, ...statuses.map(({ order }) => order)) + 1,
    };
    statuses.push(status);
    return status;
  });
}

export function updateStatus(workspaceRoot: string, statusId: string, input: Partial<CreateStatusInput>): StatusConfig {
  return editStatuses(workspaceRoot, (statuses) => {
    const status = requireStatus(statuses, statusId);
    const { label = status.label, color = status.color, icon = status.icon, category = status.category } = input;
    if (status.isFixed && category !== status.category) throw new Error('Cannot change category of fixed status');
    return Object.assign(status, { label, color, icon, category });
  });
}

/** Deletes the status, but not its icon files. */
export function deleteStatus(workspaceRoot: string, statusId: string): void {
  editStatuses(workspaceRoot, (statuses) => {
    const status = requireStatus(statuses, statusId);
    if (status.isFixed) throw new Error(`Cannot delete fixed status '${statusId}'`);
    if (status.isDefault) throw new Error(`Cannot delete default status '${statusId}'. Modify it instead.`);
    statuses.splice(statuses.indexOf(status), 1);
  });
}

/** Sets the order of the given statuses. All other statuses keep their order number. */
export function reorderStatuses(workspaceRoot: string, orderedIds: string[]): void {
  editStatuses(workspaceRoot, (statuses) => {
    for (const [order, id] of orderedIds.entries()) {
      const status = statuses.find((candidate) => candidate.id === id);
      if (!status) throw new Error(`Invalid status ID: ${id}`);
      status.order = order;
    }
  });
}

export function resetToDefaults(workspaceRoot: string): void {
  saveStatusConfig(workspaceRoot, getDefaultStatusConfig());
}

function editStatuses<Result>(workspaceRoot: string, edit: (statuses: StatusConfig[]) => Result): Result {
  const config = loadStatusConfig(workspaceRoot);
  const result = edit(config.statuses);
  saveStatusConfig(workspaceRoot, config);
  return result;
}

function requireStatus(statuses: StatusConfig[], id: string): StatusConfig {
  const status = statuses.find((candidate) => candidate.id === id);
  if (!status) throw new Error(`Status '${id}' not found`);
  return status;
}
