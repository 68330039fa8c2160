import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { StatusConfig } from '@zorva-agent/core';
import { DEFAULT_ICON_SVGS, downloadIcon, findIconFile, needsIconDownload } from '../icons/index.ts';
import { atomicWriteFileSync, createLogger, ensureFolder, hasEntries } from '../utils/index.ts';

const log = createLogger('statuses');

/** Relative to the workspace's folder. An icon file is named after the id of its status. */
export const STATUS_ICONS_DIR = 'statuses/icons';

/** The allowed characters of a status id, which is also used as a file name. */
export const STATUS_ID = /^[a-z0-9-]+$/;

export function ensureDefaultIconFiles(workspaceRoot: string): void {
  for (const [id, svg] of DEFAULT_ICON_SVGS) {
    if (findStatusIcon(workspaceRoot, id) || !hasEntries(workspaceRoot)) continue;
    const file = join(workspaceRoot, STATUS_ICONS_DIR, `${id}.svg`);
    try {
      ensureIconsDir(workspaceRoot);
      atomicWriteFileSync(file, svg);
    } catch (error) {
      log.error(`Failed to write ${id}.svg:`, error);
    }
  }
}

export function findStatusIcon(workspaceRoot: string, statusId: string): string | undefined {
  return STATUS_ID.test(statusId) ? findIconFile(join(workspaceRoot, STATUS_ICONS_DIR), statusId) : undefined;
}

export function statusNeedsIconDownload(workspaceRoot: string, { id, icon }: StatusConfig): boolean {
  const file = findStatusIcon(workspaceRoot, id);
  const isBuiltIn = file?.endsWith('.svg') && readFileSync(file, 'utf8') === DEFAULT_ICON_SVGS.get(id);
  return needsIconDownload(icon, isBuiltIn ? undefined : file);
}

/** Downloads the image and replaces the status's icon file. Returns the new file, or null if the download failed. */
export async function downloadStatusIcon(workspaceRoot: string, statusId: string, url: string): Promise<string | null> {
  if (!STATUS_ID.test(statusId)) return null;
  try {
    const folder = ensureIconsDir(workspaceRoot);
    const file = await downloadIcon(folder, url, 'statuses', statusId);
    if (file) log.debug(`Icon saved for ${statusId}:`, file);
    return file;
  } catch (error) {
    log.debug(`Failed to replace the icon of ${statusId}:`, error);
    return null;
  }
}

function ensureIconsDir(workspaceRoot: string): string {
  const folder = join(workspaceRoot, STATUS_ICONS_DIR);
  ensureFolder(dirname(folder));
  return ensureFolder(folder);
}
