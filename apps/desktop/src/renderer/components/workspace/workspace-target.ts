import { toSlug } from '@zorva-agent/shared/utils/slugs';

const FALLBACK_SLUG = 'workspace';

interface WorkspaceTarget {
  path: string;
  /** Why no workspace can be created in this folder. */
  problem?: string;
}

/**
 * Finds the folder for a new workspace, in `parent` or in the default place. A slug contains only Latin letters and
 * digits, so "AI研究" and "AI開発" would both have the slug "ai". If a name has other letters, its folder gets the first
 * free name of a series, such as "ai-2".
 */
export async function findWorkspaceTarget(name: string, parent?: string): Promise<WorkspaceTarget> {
  const slug = toSlug(name);
  const isSpelledOut = slug !== '' && !/(?![a-z0-9])[\p{L}\p{N}]/iu.test(name);
  const stem = isSpelledOut || /[a-z]/.test(slug) ? slug : FALLBACK_SLUG;
  for (let number = 1; ; number++) {
    const { exists, path } = await window.appBridge.checkWorkspaceSlug(
      number === 1 ? stem : `${stem}-${number}`,
      parent,
    );
    if (!exists) return { path };
    if (isSpelledOut) return { path, problem: `A workspace named "${slug}" already exists` };
  }
}
