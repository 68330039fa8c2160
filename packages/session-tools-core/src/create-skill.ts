/*
 * Defines the tool with which the model adds a skill to the workspace of its session. The slug is
 * checked first, then the shared skills module creates the skill, and the answer passes on the
 * path that it reports. Both refusals are returned as texts, so the model can react, for example
 * with another slug.
 */
import { defineTool, successResponse } from '@zorva-agent/shared/mcp';
import { createSkill, isValidSkillSlug } from '@zorva-agent/shared/skills';
import { createLogger } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { failure, type SessionToolContext } from './context.ts';

const log = createLogger('session-tools');

export const createSkillTool = defineTool({
  name: 'create_skill',
  displayName: 'Create Skill',
  description: `Create a new skill in the current workspace.

A skill is a set of instructions (SKILL.md) for use again and again. It can be assigned to agents, or invoked by hand.

- \`slug\`: unique in the workspace; lower-case letters, digits and hyphens, 2 to 64 characters
- \`name\`: what the user sees
- \`description\`: one short line for the lists of skills
- \`content\`: the instructions, in Markdown
- \`icon\`: an emoji, if you like

Good for a review checklist, the steps of a release, or the house style of a report.`,
  input: z.object({
    slug: z.string().describe('Skill slug (lowercase alphanumeric with hyphens, 2-64 chars)'),
    name: z.string().describe('Display name for the skill'),
    description: z.string().describe('Brief description of the skill'),
    content: z.string().describe('SKILL.md body content (markdown instructions for the skill)'),
    icon: z.string().optional().describe('Optional emoji icon for the skill'),
  }),
  // The slug is split off because `createSkill` takes it separately. The other fields are passed
  // on together, and the icon may be absent.
  run({ workspacePath }: SessionToolContext, { slug, ...fields }) {
    // The input schema accepts any string as a slug, so its form is checked here, before anything
    // is created.
    if (!isValidSkillSlug(slug)) {
      return failure(`Error: Invalid skill slug "${slug}". Must be 2-64 chars, lowercase alphanumeric with hyphens.`);
    }
    const skill = createSkill(workspacePath, slug, fields);
    // The empty result does not say what went wrong, so the answer names two possible causes.
    if (!skill) {
      return failure(`Error: Could not create skill "${slug}". It may already exist or the workspace path is invalid.`);
    }
    log.debug(`create_skill succeeded: ${slug} at ${skill.path}`);
    return successResponse(`Skill "${fields.name}" (${slug}) created successfully at ${skill.path}`);
  },
});
