/*
 * Checks what `PromptBuilder` keeps and what it reads afresh. The system prompt must not change
 * within one builder, while the context parts follow the configuration object at each call. The
 * last test covers the agent's block, which closes the list of parts.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { updatePreferences } from '../../config/index.ts';
import { PromptBuilder, type PromptBuilderConfig } from './prompt-builder.ts';

const workspace = { id: 'w1', name: 'Work', rootPath: '/w', createdAt: 0 };

test('the system prompt stays the same during a session, whatever is saved meanwhile', async () => {
  const workingDirectory = mkdtempSync(join(homedir(), 'project-'));
  const session = { id: 's1', workingDirectory };
  const builder = new PromptBuilder({ workspace, session });
  const first = await builder.buildSystemPrompt();

  // The first prompt has pinned the preferences and the list of context files for this folder, so
  // neither of these two changes may show in the next one.
  updatePreferences({ name: 'Aki' });
  writeFileSync(join(workingDirectory, 'AGENTS.md'), '');
  expect(await builder.buildSystemPrompt()).toBe(first);

  // A new builder has nothing pinned and finds both changes. AGENTS.md is listed although it is
  // empty.
  const later = await new PromptBuilder({ workspace, session }).buildSystemPrompt();
  expect(later).toContain('- Name: Aki');
  expect(later).toContain('- AGENTS.md (root)');
});

test('the paragraphs before a message', () => {
  const config: PromptBuilderConfig = { workspace, session: { id: 's1' } };
  const builder = new PromptBuilder(config);
  // Gives undefined for a part that does not open with a plain tag, as the date and time at the
  // front do not.
  const openingTags = () => builder.buildContextParts('<sources>').map((part) => /^<\w+>/.exec(part)?.[0]);
  // The order is part of the check. There is no agent here, so its empty part is filtered out.
  const blocks = [undefined, '<session_state>', '<sources>', '<workspace_capabilities>', '<working_directory>'];
  expect(openingTags()).toEqual(blocks);

  const directory = (shellFolder?: string) =>
    builder.buildContextParts('', shellFolder).find((part) => part.startsWith('<working_directory>'));
  // Without a working directory, the builder falls back to the session's folder below the
  // workspace root "/w".
  expect(directory()).toContain(
    "<working_directory>/w/sessions/s1</working_directory>\n\n<working_directory_context>\nThis is the session's own folder",
  );

  // The builder must notice that its configuration has a new session record.
  config.session = { id: 's1', workingDirectory: '/code' };
  expect(directory('/code')).toMatch(
    /<working_directory_context>The user explicitly .+ session\.<\/working_directory_context>$/,
  );
  // Here the shell starts in a folder other than "/code", so the context has to say where.
  expect(directory('/w/sessions/s1')).toContain("starts in the session's own folder (/w/sessions/s1)");
});

test('an agent receives its identity, also when its goals are damaged', () => {
  const agentConfig = { name: 'Mia', slug: 'mia', skillSlugs: [] };
  const identity = '<agent_identity>\nname: Mia\nslug: mia\n</agent_identity>';
  // The agent's block is the last part, hence `at(-1)`.
  const contextOf = (config: Partial<PromptBuilderConfig>) =>
    new PromptBuilder({ workspace, agentConfig, ...config }).buildContextParts('').at(-1);
  expect(contextOf({})).toBe(identity);
  expect(contextOf({ formatGoals: () => '<agent_goals>' })).toBe(`${identity}\n\n<agent_goals>`);
  // `JSON.parse('{')` throws, and the builder then leaves the goals out instead of failing.
  expect(contextOf({ formatGoals: () => JSON.parse('{') })).toBe(identity);
  // The tags in the instructions must arrive unescaped. The skills line appears only when the list
  // is not empty, as the first case shows.
  expect(contextOf({ agentConfig: { ...agentConfig, systemPrompt: 'Be <b>kind</b>.', skillSlugs: ['a', 'b'] } })).toBe(
    '<agent_identity>\nname: Mia\nslug: mia\n\nBe <b>kind</b>.\n\navailable_skills: a, b\n</agent_identity>',
  );
});
