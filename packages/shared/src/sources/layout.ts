import { join } from 'node:path';
import { ensureFolder, isEntryName } from '../utils/index.ts';
import { getWorkspaceSourcesPath } from '../workspaces/index.ts';

/** Throws if the name could lead out of the sources folder, or means that folder itself. */
export function getSourcePath(workspaceRoot: string, slug: string): string {
  if (!isEntryName(slug)) throw new Error(`Not the name of a source: ${JSON.stringify(slug)}`);
  return join(getWorkspaceSourcesPath(workspaceRoot), slug);
}

export function ensureSourcesDir(workspaceRoot: string): void {
  ensureFolder(getWorkspaceSourcesPath(workspaceRoot));
}
