import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseMentions, stripAllMentions } from '../../mentions/index.ts';
import { asAttribute } from '../../prompts/index.ts';
import { loadAllSkills } from '../../skills/index.ts';

export interface SkillScope {
  workspaceRootPath: string;
  workingDirectory?: string;
  /** The only skills that the agent has; all of them when it is empty or absent. */
  skillSlugs?: string[];
}

/** For runtimes that know no skills: the instructions of those that a message mentions, and the rest of the message. */
export function extractSkillContent(
  message: string,
  { workspaceRootPath, workingDirectory, skillSlugs = [] }: SkillScope,
): { skillContents: string[]; cleanMessage: string } {
  const skills = loadAllSkills(workspaceRootPath, workingDirectory).filter(
    ({ slug }) => skillSlugs.length === 0 || skillSlugs.includes(slug),
  );
  const mentioned = parseMentions(
    message,
    skills.map(({ slug }) => slug),
    [],
  ).skills;
  const skillContents = mentioned.flatMap((slug) =>
    skills
      .filter((skill) => skill.slug === slug)
      .map(
        ({ path }) => `<skill name="${asAttribute(slug)}">\n${readFileSync(join(path, 'SKILL.md'), 'utf8')}\n</skill>`,
      ),
  );
  const onlySkills = skillContents.length > 0 ? 'Follow the skill instructions above.' : '';
  return { skillContents, cleanMessage: stripAllMentions(message) || onlySkills };
}
