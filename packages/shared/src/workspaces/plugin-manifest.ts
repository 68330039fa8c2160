import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as z from 'zod';
import { extractWorkspaceSlugFromPath } from '../mentions/index.ts';
import { writeJsonFileSync } from '../utils/index.ts';

// The Claude runtime loads the workspace as a plugin, and knows its skills as `<plugin name>:<skill>`.

const manifestPath = (rootPath: string) => join(rootPath, '.claude-plugin', 'plugin.json');

/** A manifest that works stays: a rename of the workspace must not rename its skills. */
export function ensurePluginManifest(rootPath: string, workspaceName: string): void {
  if (readPluginName(rootPath) !== null) return;
  // With one that the runtime refuses, the workspace would have no skills.
  const name = `zorva-workspace-${workspaceName.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`;
  writeJsonFileSync(manifestPath(rootPath), { name, version: '1.0.0' }, { readOld: readManifestName });
}

/** Null when there is no manifest, or one that the runtime refuses. */
export function readPluginName(rootPath: string): string | null {
  try {
    return readManifestName(manifestPath(rootPath));
  } catch {
    return null;
  }
}

/** What stands before the name of one of the workspace's skills. */
export function extractWorkspaceSlug(rootPath: string, fallbackId: string): string {
  return readPluginName(rootPath) ?? extractWorkspaceSlugFromPath(rootPath, fallbackId);
}

/** The runtime wants a name, and no byte-order mark. */
function readManifestName(file: string): string {
  return z.object({ name: z.string().min(1) }).parse(JSON.parse(readFileSync(file, 'utf8'))).name;
}
