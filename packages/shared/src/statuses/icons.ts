import { existsSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { StatusConfig } from '@zorva-agent/core';
import { DEFAULT_ICON_SVGS, downloadIcon, findIconFile, ICON_EXTENSIONS, needsIconDownload } from '../icons/index.ts';
import { atomicWriteFileSync, debug, ensureFolder, isFolder } from '../utils/index.ts';

/** In a workspace's folder. A status's icon file has the status's id as its name. */
export const STATUS_ICONS_DIR = 'statuses/icons';

/** What a status id is made of, so that it can name a file. */
export const STATUS_ID = /^[a-z0-9-]+$/;

/** Writes the built-in icons that are missing. */
export function ensureDefaultIconFiles(workspaceRoot: string): void {
  if (!isFolder(workspaceRoot)) return;
  for (const [id, svg] of DEFAULT_ICON_SVGS) {
    const file = join(workspaceRoot, STATUS_ICONS_DIR, `${id}.svg`);
    if (existsSync(file)) continue;
    try {
      ensureIconsDir(workspaceRoot);
      atomicWriteFileSync(file, svg);
    } catch (error) {
      console.error(`[ensureDefaultIconFiles] Failed to write ${id}.svg:`, error);
    }
  }
}

export function findStatusIcon(workspaceRoot: string, statusId: string): string | undefined {
  return STATUS_ID.test(statusId) ? findIconFile(join(workspaceRoot, STATUS_ICONS_DIR), statusId) : undefined;
}

export function statusNeedsIconDownload(workspaceRoot: string, { id, icon }: StatusConfig): boolean {
  return needsIconDownload(icon, findStatusIcon(workspaceRoot, id));
}

/** Puts the image in the place of the status's icon file. Answers the new file, or null when that failed. */
export async function downloadStatusIcon(workspaceRoot: string, statusId: string, url: string): Promise<string | null> {
  if (!STATUS_ID.test(statusId)) return null;
  try {
    const folder = ensureIconsDir(workspaceRoot);
    const file = await downloadIcon(folder, url, 'Statuses', statusId);
    if (!file) return null;
    const ofTheStatus = ICON_EXTENSIONS.map((extension) => join(folder, statusId + extension));
    for (const old of ofTheStatus.filter((path) => path !== file)) rmSync(old, { force: true });
    debug(`[downloadStatusIcon] Icon saved for ${statusId}:`, file);
    return file;
  } catch (error) {
    debug(`[downloadStatusIcon] Failed to replace the icon of ${statusId}:`, error);
    return null;
  }
}

function ensureIconsDir(workspaceRoot: string): string {
  const folder = join(workspaceRoot, STATUS_ICONS_DIR);
  ensureFolder(dirname(folder));
  return ensureFolder(folder);
}
