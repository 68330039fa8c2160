import type { AutoLabelRule, LabelConfig } from '@zorva-agent/core';
import { capitalize } from '@zorva-agent/core/utils';

/** A label in the form that the sidebar needs. */
export interface LabelTreeNode {
  fullId: string;
  segment: string;
  label: LabelConfig;
  children: LabelTreeNode[];
}

/** A rule, together with the label that it applies. */
export interface AutoRuleRow {
  label: LabelConfig;
  rule: AutoLabelRule;
}

export function isValidLabelIdFormat(id: string | undefined): boolean {
  return id !== undefined && /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(id);
}

/** Returns all labels of the tree, each one before its children. */
export function flattenLabels(labels: LabelConfig[]): LabelConfig[] {
  return labels.flatMap((label) => [label, ...flattenLabels(label.children ?? [])]);
}

/**
 * Returns the rules of all labels, those of a label before those of its children. Skips rules without a pattern,
 * because these would match every message.
 */
export function collectAutoLabelRules(labels: LabelConfig[]): AutoRuleRow[] {
  return flattenLabels(labels).flatMap((label) =>
    (label.autoRules ?? []).filter(({ pattern }) => pattern).map((rule) => ({ label, rule })),
  );
}

export function findLabelById(labels: LabelConfig[], id: string): LabelConfig | undefined {
  return flattenLabels(labels).find((label) => label.id === id);
}

export function collectAllIds(labels: LabelConfig[]): Set<string> {
  return new Set(flattenLabels(labels).map(({ id }) => id));
}

/** Returns the ids of all labels below this one, without its own. */
export function getDescendantIds(labels: LabelConfig[], id: string): string[] {
  return flattenLabels(findLabelById(labels, id)?.children ?? []).map((label) => label.id);
}

export function buildLabelTree(labels: LabelConfig[]): LabelTreeNode[] {
  return labels.map((label) => ({
    fullId: label.id,
    segment: label.id,
    label,
    children: buildLabelTree(label.children ?? []),
  }));
}

/** Returns the label's name. If it has none or does not exist, derives a name from the id. */
export function getLabelDisplayName(labels: LabelConfig[], id: string): string {
  return findLabelById(labels, id)?.name || id.split('-').map(capitalize).join(' ');
}

/** Returns the tree with a name for every label. */
export function nameLabels(labels: LabelConfig[]): LabelConfig[] {
  return labels.map((label) => ({
    ...label,
    name: getLabelDisplayName([label], label.id),
    ...(label.children && { children: nameLabels(label.children) }),
  }));
}
