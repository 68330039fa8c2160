import { join } from 'node:path';
import { writeJsonFileSync } from '../../utils/index.ts';
import type { Fields } from './fields.ts';
import { readRecords } from './shared-records.ts';

// The runtime refuses a skill's slug before it asks our permission hook: it knows a skill only by the names that it made
// itself. So a call gets that name before the runtime sees the call.

/** The runtime's names of a session's skills, by slug. */
export type SkillNames = ReadonlyMap<string, string>;

export function saveSkillNames(sessionDir: string, names: SkillNames): void {
  writeJsonFileSync(fileIn(sessionDir), Object.fromEntries(names));
}

export function loadSkillNames(sessionDir: string): SkillNames {
  return readRecords(fileIn(sessionDir), (name) => typeof name === 'string');
}

/** The plugin that the model names does not count. A skill of the runtime itself keeps its name. */
export function withSkillName(input: Fields, names: SkillNames): Fields {
  const slug = slugOfSkill(input);
  const skill = names.get(slug);
  return skill && skill !== input.skill ? { ...input, skill } : input;
}

/** Without the plugin's name, or the "/" of a command. */
export function slugOfSkill({ skill }: Fields): string {
  return typeof skill === 'string' ? skill.trim().replace(/^.*[:/]/s, '') : '';
}

function fileIn(sessionDir: string): string {
  return join(sessionDir, '.plugins', 'skill-names.json');
}
