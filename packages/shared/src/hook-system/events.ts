import type { PermissionMode } from '@zorva-agent/core';
import type { APP_EVENTS } from '../hooks/index.ts';

export type AppEvent = (typeof APP_EVENTS)[number];

export interface EventPayload {
  sessionId?: string;
  sessionName?: string;
  workspaceId: string;
  timestamp: number;
  label?: string;
  oldMode?: string;
  newMode?: string;
  isFlagged?: boolean;
  oldState?: string;
  newState?: string;
  localTime?: string;
  utcTime?: string;
}

/** The properties of a session whose changes trigger hooks. */
export interface HookSystemMetadataSnapshot {
  sessionName?: string;
  permissionMode?: PermissionMode;
  labels?: string[];
  isFlagged?: boolean;
  sessionStatus?: string;
}

/** Returns the events for the differences between two snapshots, each with its own payload fields. */
export function* compareSnapshots(
  before: HookSystemMetadataSnapshot,
  after: HookSystemMetadataSnapshot,
): Generator<[AppEvent, Partial<EventPayload>]> {
  const { permissionMode: oldMode = '', sessionStatus: oldState = '', isFlagged: wasFlagged = false } = before;
  const { permissionMode: newMode = '', sessionStatus: newState = '', isFlagged = false } = after;
  const oldLabels = new Set(before.labels);
  const newLabels = new Set(after.labels);
  if (oldMode !== newMode) yield ['PermissionModeChange', { oldMode, newMode }];
  for (const label of newLabels) if (!oldLabels.has(label)) yield ['LabelAdd', { label }];
  for (const label of oldLabels) if (!newLabels.has(label)) yield ['LabelRemove', { label }];
  if (wasFlagged !== isFlagged) yield ['FlagChange', { isFlagged }];
  if (oldState !== newState) yield ['SessionStatusChange', { oldState, newState }];
}

/**
 * Returns the time of the event. For a scheduler tick, this is the time at which the scheduler read the clock, because
 * the next minute may have begun since then.
 */
export function timeOf({ utcTime, timestamp }: EventPayload): Date {
  return new Date(utcTime ?? timestamp);
}
