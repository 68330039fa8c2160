import { join } from 'node:path';
import { ensureFolder, isEntryName } from '../utils/index.ts';
import { getWorkspaceSourcesPath } from '../workspaces/index.ts';

/** Fails for a name that could lead out of the folder of all sources, or be that folder. */
export function getSourcePath(workspaceRoot: string, slug: string): string {
  if (!isEntryName(slug)) throw new Error(`Not the name of a source: ${JSON.stringify(slug)}`);
  return join(getWorkspaceSourcesPath(workspaceRoot), slug);
}

export function ensureSourcesDir(workspaceRoot: string): void {
  ensureFolder(getWorkspaceSourcesPath(workspaceRoot));
}
