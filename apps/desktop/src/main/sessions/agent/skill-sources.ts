/*
 * Finds the sources that a message's skills require and adds the usable ones to the session's
 * list. The change goes through setSessionSources, so it is saved and reported like any other
 * change of sources, and a failure ends in the log.
 */
import { loadSkillBySlug } from '@zorva-agent/shared/skills';
import { getSourcesBySlugs, isSourceUsable } from '@zorva-agent/shared/sources';
import { createLogger } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { setSessionSources } from './source-servers.ts';

const log = createLogger('session');

/** Enables the sources that the skills of a message need. Never throws, so that the message is sent in any case. */
export async function enableSkillSources(session: ManagedSession, skillSlugs: readonly string[]): Promise<void> {
  try {
    const { workspace, workingDirectory, enabledSourceSlugs = [] } = session;
    const skills = skillSlugs.map((slug) => loadSkillBySlug(workspace.rootPath, slug, workingDirectory));
    const needed = new Set(skills.flatMap((skill) => skill?.metadata.requiredSources ?? []));
    // With "a" enabled and "a" and "b" required, only "b" is left here, and the list saved below
    // is "a", "b". Slugs that are already enabled are therefore not added twice.
    const missing = [...needed].filter((slug) => !enabledSourceSlugs.includes(slug));
    const usable = getSourcesBySlugs(workspace.rootPath, missing).filter(isSourceUsable);
    if (usable.length < missing.length) log.warn(`Not all of these sources are usable: ${missing.join(', ')}`);
    if (usable.length === 0) return;
    const added = usable.map(({ config }) => config.slug);
    await setSessionSources(session, [...enabledSourceSlugs, ...added]);
  } catch (error) {
    log.warn(`The sources that skills need in session ${session.id} cannot be enabled:`, error);
  }
}
