import { join } from 'node:path';
import { writeJsonFileSync } from '../../utils/index.ts';
import type { Fields } from './fields.ts';
import { readRecords } from './shared-records.ts';

// The runtime has its own names for skills, such as "my-workspace:tidy" for the skill "tidy". It refuses a call with
// the slug "tidy" before our permission hook runs. So the slug in a call is replaced by the runtime's name before the
// runtime receives the call.

/** The runtime's names for the skills of a session, by slug. */
export type SkillNames = ReadonlyMap<string, string>;

export function saveSkillNames(sessionDir: string, names: SkillNames): void {
  writeJsonFileSync(fileIn(sessionDir), Object.fromEntries(names));
}

export function loadSkillNames(sessionDir: string): SkillNames {
  return readRecords(fileIn(sessionDir), (name) => typeof name === 'string');
}

/**
 * Replaces the skill in a call by the runtime's name for it. Ignores the plugin that the model has named. Skills of the
 * runtime itself keep their names.
 */
export function withSkillName(input: Fields, names: SkillNames): Fields {
  const slug = slugOfSkill(input);
  const skill = names.get(slug);
  return skill && skill !== input.skill ? { ...input, skill } : input;
}

/** Returns the slug without the plugin's name and without the "/" of a command. */
export function slugOfSkill({ skill }: Fields): string {
  return typeof skill === 'string' ? skill.trim().replace(/^.*[:/]/s, '') : '';
}

function fileIn(sessionDir: string): string {
  return join(sessionDir, '.plugins', 'skill-names.json');
}
