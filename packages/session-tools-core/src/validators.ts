/*
 * Lets the model check configuration files, a skill or a Mermaid diagram. The checks themselves
 * are imported; the code here selects one and turns its result or its exception into an answer.
 * Results for configuration and skills are formatted as a report, while the diagram tool answers
 * with JSON, because its parser signals a fault by throwing. The workspace's path comes from the
 * session's context and not from the model's input.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '@zorva-agent/core/utils';
import { parseMermaid } from '@zorva-agent/mermaid/parse';
import { validateAll, validateConfig, validatePreferences } from '@zorva-agent/shared/config';
import { DOC_REFS } from '@zorva-agent/shared/docs';
import { validateHooks } from '@zorva-agent/shared/hooks';
import { defineTool, errorResponse, successResponse, type ToolAnswer } from '@zorva-agent/shared/mcp';
import { validateAllPermissions, validateSourcePermissions } from '@zorva-agent/shared/permissions';
import { validateSkillContent, validateSkillSlug } from '@zorva-agent/shared/skills';
import { validateAllSources, validateSource } from '@zorva-agent/shared/sources';
import { validateStatuses } from '@zorva-agent/shared/statuses';
import { validateToolIcons } from '@zorva-agent/shared/tool-icons';
import type { ValidationResult } from '@zorva-agent/shared/validation';
import { getWorkspaceSkillsPath } from '@zorva-agent/shared/workspaces';
import * as z from 'zod';
import { failure, type SessionToolContext } from './context.ts';
import { formatReport } from './report.ts';

/**
 * Both the tool's input and the keys of VALIDATORS derive from this list, so a target without a
 * validator is a type error.
 */
const Target = z.enum(['config', 'sources', 'statuses', 'preferences', 'permissions', 'hooks', 'tool-icons', 'all']);

/**
 * One signature for all targets lets the tool call them without a case distinction. The entries
 * with a function of their own choose between two validators or change the arguments.
 */
const VALIDATORS: Record<z.output<typeof Target>, (root: string, sourceSlug?: string) => ValidationResult> = {
  config: validateConfig,
  // Only a missing slug selects all sources. An empty one is passed on to validateSource, whereas
  // `permissions` treats it like a missing one.
  sources: (root, slug) => (slug === undefined ? validateAllSources(root) : validateSource(root, slug)),
  statuses: validateStatuses,
  preferences: validatePreferences,
  permissions: (root, slug) => (slug ? validateSourcePermissions(root, slug) : validateAllPermissions(root)),
  hooks: validateHooks,
  'tool-icons': validateToolIcons,
  // Drops the slug, so `sourceSlug` has no effect on this target.
  all: (root) => validateAll(root, root),
};

export const configValidate = defineTool({
  name: 'config_validate',
  displayName: 'Validate Config',
  isHarmless: true,
  description: `Validate Zorva Agent configuration files.

Use it after you have edited one, before the change takes effect. It answers with errors, warnings and suggestions.

**Targets:**
- \`config\`: the global config.json (workspaces, model, settings)
- \`sources\`: the config.json of every source, or of the one in \`sourceSlug\`
- \`statuses\`: the workspace's statuses/config.json
- \`preferences\`: preferences.json
- \`permissions\`: the permissions.json files, or that of the source in \`sourceSlug\`
- \`hooks\`: the workspace's hooks.json
- \`tool-icons\`: tool-icons/tool-icons.json
- \`all\`: all of these, and the skills, labels and views

**Reference:** ${DOC_REFS.sources}`,
  input: z.object({
    target: Target.describe('Which config file(s) to validate'),
    sourceSlug: z.string().optional().describe('Validate a specific source by slug'),
  }),
  run({ workspacePath }: SessionToolContext, { target, sourceSlug }) {
    try {
      // A report that lists errors is still a successful answer here, because the validation
      // itself has worked. Only an exception leads to an error response. The skill tool differs:
      // it marks an invalid result as an error.
      return successResponse(formatReport(VALIDATORS[target](workspacePath, sourceSlug)));
    } catch (error) {
      return errorResponse(`Config validation failed: ${reasonOf(error)}`);
    }
  },
});

export const skillValidate = defineTool({
  name: 'skill_validate',
  displayName: 'Validate Skill',
  isHarmless: true,
  description: `Validate a skill's SKILL.md file.

**Checks:**
- the slug has only lower-case letters, digits and hyphens
- SKILL.md exists and can be read
- its YAML front matter is valid, and has a name and a description
- instructions follow the front matter

**Reference:** ${DOC_REFS.skills}`,
  input: z.object({ skillSlug: z.string().describe('The slug of the skill to validate') }),
  run({ workspacePath }: SessionToolContext, { skillSlug }) {
    const slugResult = validateSkillSlug(skillSlug);
    // An invalid slug ends the call before it becomes part of a path.
    if (!slugResult.valid) return verdictOf(slugResult);
    const path = join(getWorkspaceSkillsPath(workspacePath), skillSlug, 'SKILL.md');
    // A missing file gets an answer of its own, which names the expected path and the next step.
    if (!existsSync(path)) return errorResponse(`SKILL.md not found at ${path}. Create it with YAML frontmatter.`);
    // The file can still be unreadable, or vanish after the check above, so reading it may throw.
    try {
      return verdictOf(validateSkillContent(readFileSync(path, 'utf8'), skillSlug));
    } catch (error) {
      return errorResponse(`Cannot read file: ${reasonOf(error)}`);
    }
  },
});

export const mermaidValidate = defineTool({
  name: 'mermaid_validate',
  displayName: 'Validate Mermaid',
  isHarmless: true,
  description: `Validate Mermaid diagram syntax before outputting.

Use it for a diagram with many nodes and relations, when you are unsure of a kind's syntax, or to find out why a diagram was not drawn. The answer says what is wrong.

**Reference:** ${DOC_REFS.mermaid}`,
  // Only parses the diagram. The parser finds every error, and a layout could block this process for seconds.
  input: z.object({ code: z.string().describe('The mermaid diagram code to validate') }),
  // Needs nothing from the session, since the whole diagram is in `code`.
  run(_: SessionToolContext, { code }) {
    try {
      // The parsed diagram is not used. That the parser returns at all is the proof of valid
      // syntax.
      parseMermaid(code);
      return successResponse(JSON.stringify({ valid: true, message: 'Diagram syntax is valid' }, null, 2));
    } catch (error) {
      const suggestion = `Check the syntax against ${DOC_REFS.mermaid}`;
      // Has the same `valid` field as the successful answer, so both outcomes can be told apart
      // from the JSON alone. The parser's message becomes `error`.
      return failure(JSON.stringify({ valid: false, error: reasonOf(error), suggestion }, null, 2));
    }
  },
});

/**
 * The error mark follows `valid` alone; whatever else the report contains does not make the call
 * fail.
 */
function verdictOf(result: ValidationResult): ToolAnswer {
  return { text: formatReport(result), isError: !result.valid };
}
