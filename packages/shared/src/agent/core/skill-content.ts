import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { findMentionMatches, parseMentions } from '../../mentions/index.ts';
import { asAttribute } from '../../prompts/index.ts';
import { loadAllSkills } from '../../skills/index.ts';

interface SkillScope {
  workspaceRootPath: string;
  workingDirectory?: string;
  /** The skills that the agent may use. Empty or absent means all. */
  skillSlugs?: string[];
}

/**
 * Returns the instructions of the skills that a message mentions, and the message without these mentions. For runtimes
 * that do not support skills.
 */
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
  // Removes only the mentions of skills. Line breaks and mentions of files and sources stay.
  const rest = findMentionMatches(message, mentioned, [])
    .filter(({ type }) => type === 'skill')
    .reduceRight(
      (text, { startIndex, fullMatch }) => text.slice(0, startIndex) + text.slice(startIndex + fullMatch.length),
      message,
    );
  return { skillContents, cleanMessage: rest.trim() || onlySkills };
}
