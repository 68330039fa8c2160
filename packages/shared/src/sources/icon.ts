import { downloadIcon, findIconFile, needsIconDownload } from '../icons/index.ts';
import { isEntryName } from '../utils/index.ts';
import { getSourcePath } from './layout.ts';

export function findSourceIcon(workspaceRoot: string, slug: string): string | undefined {
  return isEntryName(slug) ? findIconFile(getSourcePath(workspaceRoot, slug)) : undefined;
}

/** Returns the path of the downloaded icon, or null if the download failed. */
export function downloadSourceIcon(workspaceRoot: string, slug: string, url: string): Promise<string | null> {
  return downloadIcon(getSourcePath(workspaceRoot, slug), url, 'sources');
}

/**
 * Whether the configuration contains an image's address, and the image has not been downloaded to the source's folder
 * yet.
 */
export function sourceNeedsIconDownload(workspaceRoot: string, slug: string, { icon }: { icon?: string }): boolean {
  return needsIconDownload(icon, findSourceIcon(workspaceRoot, slug));
}
