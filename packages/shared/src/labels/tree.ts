import type { AutoLabelRule, LabelConfig } from '@zorva-agent/core';
import { capitalize } from '@zorva-agent/core/utils';

/** A label as the sidebar lists it. */
export interface LabelTreeNode {
  fullId: string;
  segment: string;
  label: LabelConfig;
  children: LabelTreeNode[];
}

/** A rule with the label that it applies. */
export interface AutoRuleRow {
  label: LabelConfig;
  rule: AutoLabelRule;
}

export function isValidLabelIdFormat(id: string | undefined): boolean {
  return id !== undefined && /^[a-z0-9]([a-z0-9-]*[a-z0-9])?$/.test(id);
}

/** Every label of the tree, each before those below it. */
export function flattenLabels(labels: LabelConfig[]): LabelConfig[] {
  return labels.flatMap((label) => [label, ...flattenLabels(label.children ?? [])]);
}

/** Each label's own rules before those of the labels below it. One without a pattern would match every message. */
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

/** The ids below a label, without its own. */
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

/** For a label that has no name or is no longer there, one made of its id. */
export function getLabelDisplayName(labels: LabelConfig[], id: string): string {
  return findLabelById(labels, id)?.name || id.split('-').map(capitalize).join(' ');
}

/** The tree as people see it: every label has a name. */
export function nameLabels(labels: LabelConfig[]): LabelConfig[] {
  return labels.map((label) => ({
    ...label,
    name: getLabelDisplayName([label], label.id),
    ...(label.children && { children: nameLabels(label.children) }),
  }));
}
