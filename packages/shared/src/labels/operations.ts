import type { CreateLabelInput, EntityColor, LabelConfig, LabelValueType } from '@zorva-agent/core';
import { toFreeId } from '../utils/index.ts';
import { loadLabelConfig, saveLabelConfig } from './storage.ts';
import { collectAllIds, findLabelById, getDescendantIds } from './tree.ts';

// Each operation reads the label tree, changes it and writes the whole tree. If an operation throws, the file is
// unchanged.

interface LabelUpdates {
  name?: string;
  color?: EntityColor;
  /** An empty string removes the value type. */
  valueType?: LabelValueType | '';
}

export function createLabel(
  workspaceRoot: string,
  { name, color, valueType, parentId }: CreateLabelInput,
): LabelConfig {
  return editLabels(workspaceRoot, (labels) => {
    const id = toFreeId(name, 'label', collectAllIds(labels));
    const label = { id, name, ...(color && { color }), ...(valueType && { valueType }) };
    const siblings = parentId ? (requireLabel(labels, parentId, 'Parent label').children ??= []) : labels;
    siblings.push(label);
    return label;
  });
}

export function updateLabel(workspaceRoot: string, labelId: string, updates: LabelUpdates): LabelConfig {
  return editLabels(workspaceRoot, (labels) => {
    const label = requireLabel(labels, labelId);
    if (updates.name !== undefined) label.name = updates.name;
    if (updates.color !== undefined) label.color = updates.color;
    if (updates.valueType === '') delete label.valueType;
    else if (updates.valueType) label.valueType = updates.valueType;
    return label;
  });
}

/**
 * Deletes the label and all labels below it. Returns their ids, so that the caller can remove them from the sessions.
 */
export function deleteLabel(workspaceRoot: string, labelId: string): string[] {
  return editLabels(workspaceRoot, (labels) => [...collectAllIds([removeNodeFromTree(labels, labelId)])]);
}

/** Sorts the siblings in the given order. Siblings that are not in the list follow at the end. */
export function reorderLabels(workspaceRoot: string, parentId: string | null | undefined, orderedIds: string[]): void {
  editLabels(workspaceRoot, (labels) => {
    const siblings = parentId ? requireLabel(labels, parentId, 'Parent label').children : labels;
    if (!siblings) throw new Error(`Parent label '${parentId}' has no children`);
    const stranger = orderedIds.find((id) => !siblings.some((sibling) => sibling.id === id));
    if (stranger !== undefined) throw new Error(`Invalid label ID for reorder: '${stranger}'`);
    const place = ({ id }: LabelConfig) => (orderedIds.includes(id) ? orderedIds.indexOf(id) : orderedIds.length);
    siblings.sort((a, b) => place(a) - place(b));
  });
}

/** Moves the label to the end of the new parent's children, or to the end of the top level. */
export function moveLabel(workspaceRoot: string, labelId: string, newParentId?: string | null): void {
  editLabels(workspaceRoot, (labels) => {
    if (newParentId && getDescendantIds(labels, labelId).includes(newParentId)) {
      throw new Error(`Cannot move label '${labelId}' into its own descendant '${newParentId}'`);
    }
    const label = removeNodeFromTree(labels, labelId);
    const siblings = newParentId ? (requireLabel(labels, newParentId, 'Target parent').children ??= []) : labels;
    siblings.push(label);
  });
}

function editLabels<Result>(workspaceRoot: string, edit: (labels: LabelConfig[]) => Result): Result {
  const config = loadLabelConfig(workspaceRoot);
  const result = edit(config.labels);
  saveLabelConfig(workspaceRoot, config);
  return result;
}

function requireLabel(labels: LabelConfig[], id: string, role = 'Label'): LabelConfig {
  const label = findLabelById(labels, id);
  if (!label) throw new Error(`${role} '${id}' not found`);
  return label;
}

function removeNodeFromTree(labels: LabelConfig[], id: string): LabelConfig {
  const label = requireLabel(labels, id);
  const cutFrom = (siblings: LabelConfig[]): void => {
    if (siblings.includes(label)) siblings.splice(siblings.indexOf(label), 1);
    else for (const { children } of siblings) cutFrom(children ?? []);
  };
  cutFrom(labels);
  return label;
}
