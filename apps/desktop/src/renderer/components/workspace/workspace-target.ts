import { toSlug } from '@zorva-agent/shared/utils/slugs';

const FALLBACK_SLUG = 'workspace';

export interface WorkspaceTarget {
  path: string;
  /** Why no workspace can be made there. */
  problem?: string;
}

/**
 * The folder for a new workspace, in `parent` or in the default place. A name without Latin letters has no slug of its
 * own that the user could change: it gets the first free one of a series.
 */
export async function findWorkspaceTarget(name: string, parent?: string): Promise<WorkspaceTarget> {
  const slug = toSlug(name);
  if (slug) {
    const { exists, path } = await window.appBridge.checkWorkspaceSlug(slug, parent);
    return exists ? { path, problem: `A workspace named "${slug}" already exists` } : { path };
  }
  for (let number = 1; ; number++) {
    const numbered = number === 1 ? FALLBACK_SLUG : `${FALLBACK_SLUG}-${number}`;
    const { exists, path } = await window.appBridge.checkWorkspaceSlug(numbered, parent);
    if (!exists) return { path };
  }
}
