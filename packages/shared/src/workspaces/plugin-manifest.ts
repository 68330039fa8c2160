import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as z from 'zod';
import { extractWorkspaceSlugFromPath } from '../mentions/index.ts';
import { writeJsonFileSync } from '../utils/index.ts';

// The Claude runtime loads the workspace as a plugin, and names its skills `<plugin name>:<skill>`.

const manifestPath = (rootPath: string) => join(rootPath, '.claude-plugin', 'plugin.json');

/**
 * Creates the plugin's manifest if there is no valid one. Keeps a valid manifest, even if the workspace was renamed,
 * because a new plugin name would change the names of all skills.
 */
export function ensurePluginManifest(rootPath: string, workspaceName: string): void {
  if (readPluginName(rootPath) !== null) return;
  // An invalid manifest is replaced, because the runtime would refuse it and load no skills of the workspace.
  const name = `zorva-workspace-${workspaceName.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`;
  writeJsonFileSync(manifestPath(rootPath), { name, version: '1.0.0' }, { readOld: readManifestName });
}

/** Returns null if the manifest is missing or invalid for the runtime. */
export function readPluginName(rootPath: string): string | null {
  try {
    return readManifestName(manifestPath(rootPath));
  } catch {
    return null;
  }
}

/** Returns the plugin name, which stands before the names of the workspace's skills. */
export function extractWorkspaceSlug(rootPath: string, fallbackId: string): string {
  return readPluginName(rootPath) ?? extractWorkspaceSlugFromPath(rootPath, fallbackId);
}

/** Accepts the same manifests as the runtime. A manifest needs a name, and must not begin with a byte-order mark. */
function readManifestName(file: string): string {
  return z.object({ name: z.string().min(1) }).parse(JSON.parse(readFileSync(file, 'utf8'))).name;
}
