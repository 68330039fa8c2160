import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { StatusConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { migrateStatusColors } from '../colors/index.ts';
import { writtenColor } from '../colors/schema.ts';
import { createLogger, readJsonFileSync, toFreeId, writeJsonFileSync } from '../utils/index.ts';
import { listOf, optional, refuseDamagedFile, standIn, withLeftOut } from '../validation/index.ts';
import { ensureDefaultIconFiles } from './icons.ts';

const log = createLogger('statuses');

/** Relative to the workspace's folder. */
export const STATUS_CONFIG_FILE = 'statuses/config.json';

export interface WorkspaceStatusConfig {
  version: number;
  statuses: StatusConfig[];
  defaultStatusId: string;
}

/**
 * Every workspace needs these statuses. New sessions start in "todo", and finished ones end in "done" or "cancelled".
 */
export const REQUIRED_FIXED_STATUS_IDS = ['todo', 'done', 'cancelled'];

export function getDefaultStatusConfig(): WorkspaceStatusConfig {
  return {
    version: 1,
    statuses: [
      { id: 'backlog', label: 'あとでやる', category: 'open', isFixed: false, isDefault: true, order: 0 },
      { id: 'todo', label: 'やること', category: 'open', isFixed: true, isDefault: false, order: 1 },
      { id: 'needs-review', label: 'チェック待ち', category: 'open', isFixed: false, isDefault: true, order: 2 },
      { id: 'done', label: '完了！', category: 'closed', isFixed: true, isDefault: false, order: 3 },
      { id: 'cancelled', label: 'キャンセル', category: 'closed', isFixed: true, isDefault: false, order: 4 },
    ],
    defaultStatusId: 'todo',
  };
}

/**
 * Reads a workspace's statuses. Skips invalid entries, which stay in the file. Returns the built-in statuses if the
 * file cannot be read.
 */
export function loadStatusConfig(workspaceRoot: string): WorkspaceStatusConfig {
  ensureDefaultIconFiles(workspaceRoot);
  const file = join(workspaceRoot, STATUS_CONFIG_FILE);
  if (!existsSync(file)) return getDefaultStatusConfig();
  let config: WorkspaceStatusConfig;
  try {
    config = readStatusFile(file);
  } catch (error) {
    log.error('Failed to parse config:', error);
    return standIn(getDefaultStatusConfig());
  }
  if (migrateStatusColors(config)) {
    log.debug('Migrated old color format, writing back');
    try {
      saveStatusConfig(workspaceRoot, config);
    } catch {
      // `saveStatusConfig` has logged the error. The statuses are usable anyway, and the next load tries again.
    }
  }
  return config;
}

/**
 * Throws if the existing file is damaged. For a damaged file, `loadStatusConfig` returns the built-in statuses, and
 * saving those would overwrite the user's statuses.
 */
export function saveStatusConfig(workspaceRoot: string, config: WorkspaceStatusConfig): void {
  refuseDamagedFile(workspaceRoot, STATUS_CONFIG_FILE, readStatusFile);
  try {
    writeJsonFileSync(join(workspaceRoot, STATUS_CONFIG_FILE), withLeftOut(config));
  } catch (error) {
    log.error('Failed to save config:', error);
    throw error;
  }
}

export function listStatuses(workspaceRoot: string): StatusConfig[] {
  return loadStatusConfig(workspaceRoot).statuses.toSorted((a, b) => a.order - b.order);
}

// To check many sessions, load the configuration once and pass it as `config`. Otherwise every call reads the file.

export function getStatus(
  workspaceRoot: string,
  statusId: string,
  config = loadStatusConfig(workspaceRoot),
): StatusConfig | null {
  return config.statuses.find(({ id }) => id === statusId) ?? null;
}

export function isValidStatusId(workspaceRoot: string, statusId: string, config?: WorkspaceStatusConfig): boolean {
  return getStatus(workspaceRoot, statusId, config) !== null;
}

export function getStatusCategory(
  workspaceRoot: string,
  statusId: string,
  config?: WorkspaceStatusConfig,
): StatusConfig['category'] | null {
  return getStatus(workspaceRoot, statusId, config)?.category ?? null;
}

/**
 * Deleted statuses that were already logged. A session keeps the id of its deleted status, so the same message would
 * otherwise be logged each time a list is built.
 */
const reportedMissing = new Set<string>();

/**
 * Returns the status with which a session is shown. This is "todo" if the session has no status, or if its status was
 * deleted. The session's file keeps the deleted status, because somebody may add the status to the workspace again.
 */
export function validateSessionStatus(
  workspaceRoot: string,
  statusId: string | undefined,
  config?: WorkspaceStatusConfig,
): string {
  if (!statusId) return 'todo';
  if (isValidStatusId(workspaceRoot, statusId, config)) return statusId;
  const missing = `${workspaceRoot}:${statusId}`;
  if (!reportedMissing.has(missing)) {
    reportedMissing.add(missing);
    log.warn(`Invalid status '${statusId}' for workspace, falling back to 'todo'. The status may have been deleted.`);
  }
  return 'todo';
}

const flag = z.boolean().catch(false);

/** Checks only the fields that the rest of the code relies on. `validate.ts` reports further errors. */
const statusSchema = z
  .looseObject({
    id: z.string().catch(''),
    label: z.string().catch(''),
    color: optional(writtenColor),
    icon: optional(z.string()),
    category: optional(z.enum(['open', 'closed'])),
    isFixed: flag,
    isDefault: flag,
    order: optional(z.number()),
  })
  .refine(({ id, label }) => id || label)
  .transform((status): StatusConfig => {
    const { label, category, order } = getDefaultStatusConfig().statuses.find(({ id }) => id === status.id) ?? LAST;
    return {
      ...status,
      label: status.label || label || status.id,
      category: status.category ?? category,
      order: status.order ?? order,
    };
  });

/** Default values for a status that is not built in. Their `order` places the status after the others. */
const LAST = { label: '', category: 'open', order: 999 } as const;

const statusFile = z.looseObject({
  version: z.number().catch(1),
  statuses: listOf(statusSchema),
  defaultStatusId: z.string().catch('todo'),
});

/** Reads the file, and adds the required statuses if they are missing. */
function readStatusFile(file: string): WorkspaceStatusConfig {
  const config = statusFile.parse(readJsonFileSync(file));
  const { statuses } = config;
  for (const status of statuses) status.id ||= toFreeId(status.label, 'status', new Set(statuses.map(({ id }) => id)));
  for (const builtIn of getDefaultStatusConfig().statuses) {
    if (!REQUIRED_FIXED_STATUS_IDS.includes(builtIn.id)) continue;
    const status = statuses.find(({ id }) => id === builtIn.id);
    if (status) status.isFixed = true;
    else statuses.push(builtIn);
  }
  return config;
}
