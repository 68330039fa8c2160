import type { EntityColor, LabelConfig, StatusConfig } from '@zorva-agent/core';

// Files of older versions hold style class names and plain hexadecimal texts.

const LEGACY_COLOR_CLASSES = new Map<string, EntityColor>([
  ['text-accent', 'accent'],
  ['text-info', 'info'],
  ['text-warning', 'info'],
  ['text-success', 'success'],
  ['text-error', 'destructive'],
  ['text-destructive', 'destructive'],
  ['text-foreground', 'foreground'],
]);

/** Null when the value is of today's form, or of none that is known. */
export function migrateColorValue(color: unknown): { migrated: EntityColor; changed: true } | null {
  if (typeof color !== 'string') return null;
  const migrated = LEGACY_COLOR_CLASSES.get(color) ?? fadedForeground(color) ?? hexColor(color);
  return migrated === undefined ? null : { migrated, changed: true };
}

/** Returns whether any colour changed. */
export function migrateStatusColors(config: { statuses: StatusConfig[] }): boolean {
  return config.statuses.map(migrateOwnColor).includes(true);
}

/** Returns whether any colour changed, at any depth. */
export function migrateLabelColors(config: { labels: LabelConfig[] }): boolean {
  return config.labels.map(migrateBranch).includes(true);
}

function migrateBranch(label: LabelConfig): boolean {
  const changed = migrateOwnColor(label);
  return migrateLabelColors({ labels: label.children ?? [] }) || changed;
}

function migrateOwnColor(entity: { color?: EntityColor }): boolean {
  const change = migrateColorValue(entity.color);
  if (change) entity.color = change.migrated;
  return change !== null;
}

function fadedForeground(color: string): EntityColor | undefined {
  const opacity = /^text-foreground\/(\d+)$/.exec(color)?.[1];
  return opacity === undefined ? undefined : `foreground/${Math.min(Number(opacity), 100)}`;
}

function hexColor(color: string): EntityColor | undefined {
  return /^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(color) ? { light: color } : undefined;
}
