import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { findMentionMatches, parseMentions } from '../../mentions/index.ts';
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
  // Its lines stay, and so do the files and sources that it mentions.
  const rest = findMentionMatches(message, mentioned, [])
    .filter(({ type }) => type === 'skill')
    .reduceRight(
      (text, { startIndex, fullMatch }) => text.slice(0, startIndex) + text.slice(startIndex + fullMatch.length),
      message,
    );
  return { skillContents, cleanMessage: rest.trim() || onlySkills };
}
