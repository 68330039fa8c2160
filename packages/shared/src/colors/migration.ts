import type { EntityColor, LabelConfig, StatusConfig } from '@zorva-agent/core';

// Converts the colours of older versions, which stored CSS class names and plain hexadecimal values.

const LEGACY_COLOR_CLASSES = new Map<string, EntityColor>([
  ['text-accent', 'accent'],
  ['text-info', 'info'],
  ['text-warning', 'info'],
  ['text-success', 'success'],
  ['text-error', 'destructive'],
  ['text-destructive', 'destructive'],
  ['text-foreground', 'foreground'],
]);

/** Returns null if the value needs no migration or is unknown. */
export function migrateColorValue(color: unknown): { migrated: EntityColor; changed: true } | null {
  if (typeof color !== 'string') return null;
  const migrated = LEGACY_COLOR_CLASSES.get(color) ?? fadedForeground(color) ?? hexColor(color);
  return migrated === undefined ? null : { migrated, changed: true };
}

/** Changes the colours in `config`. Returns whether any of them changed. */
export function migrateStatusColors(config: { statuses: StatusConfig[] }): boolean {
  return config.statuses.map(migrateOwnColor).includes(true);
}

/** Changes the colours of all labels in `config`, including nested ones. Returns whether any of them changed. */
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
