/*
 * Builds the merged permission rules for a workspace and its active sources, and keeps them in
 * memory. A lookup first normalises the sources into a key, and reads the rule files only if that
 * key has no entry. Callers with an equal key share one rules object. File changes are not noticed
 * here, so one of the invalidate methods must run before the next lookup can see them.
 */
import { isEntryName } from '../utils/index.ts';
import { buildMergedConfig, type MergedPermissionsConfig } from './merged-rules.ts';
import {
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
  loadPermissionsFile,
} from './rules-file.ts';

/** The workspace and the sources whose rules apply. */
export interface PermissionsContext {
  workspaceRootPath: string;
  activeSourceSlugs?: string[];
}

/**
 * Holds the root and slugs beside the rules, so that invalidation can compare them without
 * decoding the key.
 */
interface CachedRules {
  workspaceRootPath: string;
  sourceSlugs: string[];
  rules: MergedPermissionsConfig;
}

/** Caches the merged rules of each context, until one of their files is reported as changed. */
class PermissionsConfigCache {
  readonly #merged = new Map<string, CachedRules>();

  getMergedConfig({ workspaceRootPath, activeSourceSlugs }: PermissionsContext): MergedPermissionsConfig {
    // Order and duplicates make no difference: `['b', 'a', 'b']` and `['a', 'b']` share one entry.
    // Without a list, the set is empty.
    const sourceSlugs = [...new Set(activeSourceSlugs)].filter(isEntryName).toSorted();
    const key = JSON.stringify([workspaceRootPath, sourceSlugs]);
    const cached = this.#merged.get(key);
    if (cached) return cached.rules;

    // Only the source files carry a slug, which limits their MCP patterns to the tools of that
    // source.
    const rules = buildMergedConfig(workspaceRootPath, [
      { file: loadPermissionsFile(getDefaultPermissionsPath()) },
      { file: loadPermissionsFile(getWorkspacePermissionsPath(workspaceRootPath)) },
      ...sourceSlugs.map((sourceSlug) => ({
        file: loadPermissionsFile(getSourcePermissionsPath(workspaceRootPath, sourceSlug)),
        sourceSlug,
      })),
    ]);
    this.#merged.set(key, { workspaceRootPath, sourceSlugs, rules });
    return rules;
  }

  /**
   * The default file is part of each merged result, so no entry can stay.
   */
  invalidateDefaults(): void {
    this.#merged.clear();
  }

  invalidateWorkspace(rootPath: string): void {
    this.#forget(({ workspaceRootPath }) => workspaceRootPath === rootPath);
  }

  /**
   * Entries of the same workspace that do not include this source stay cached.
   */
  invalidateSource(rootPath: string, slug: string): void {
    this.#forget(({ workspaceRootPath, sourceSlugs }) => workspaceRootPath === rootPath && sourceSlugs.includes(slug));
  }

  #forget(isConcerned: (cached: CachedRules) => boolean): void {
    for (const [key, cached] of this.#merged) if (isConcerned(cached)) this.#merged.delete(key);
  }
}

/** The only cache of this process. The configuration watcher invalidates it when a file changes. */
export const permissionsConfigCache = new PermissionsConfigCache();
