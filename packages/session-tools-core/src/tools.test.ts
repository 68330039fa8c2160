/*
 * Calls the session tools by name against real files in a temporary workspace, and checks the text
 * they return and what they leave behind. Each test creates its own session, while agents, goals
 * and messages are looked up by the workspace ID `w`, which all these sessions share.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createAgent, createObjective, loadGoals, loadMessages } from '@zorva-agent/shared/agents';
import { expect, test } from 'vitest';
import { configureSessionTools } from './index.ts';
import { inProcessTools } from './table.ts';
import { createTestSession } from './test-session.ts';

/**
 * Matches a failed call by a part of its text, so the rest of the wording can change.
 */
const refusal = (text: string) => ({ text: expect.stringContaining(text), isError: true });

test('every description is short enough for the Claude runtime', () => {
  // Comparing the filtered list with an empty one makes a failure show the tools that are too
  // long.
  expect(inProcessTools.filter(({ description }) => description.length > 2048)).toEqual([]);
});

test('only a readable plan is submitted', async () => {
  const { call, write, heard, root } = createTestSession();
  expect(await call('SubmitPlan', { planPath: '/nowhere.md' })).toEqual(refusal('[ERROR] Plan file not found at /no'));
  // The workspace's root exists but is a folder, so this gets past the existence check and fails
  // at the next one.
  expect(await call('SubmitPlan', { planPath: root })).toEqual(refusal('Failed to read plan file: '));
  const planPath = write('plan.md', '# Plan');
  await call('SubmitPlan', { planPath });
  // The single entry also proves that the two refused calls did not reach the callback.
  expect(heard).toEqual([planPath]);
});

test('replaying a call from another process sends its sign-in request', async () => {
  const { context, write, heard } = createTestSession();
  const { replaySessionTool } = configureSessionTools(context);
  // Passes on the recording callbacks of the test session, so requests from replayed calls end up
  // in `heard`.
  const replay = (name: string, input: object) =>
    replaySessionTool(name, input, { ...context.callbacks, callLlm: async () => ({ error: '' }) });
  const api = { baseUrl: 'https://shop.example', authType: 'header', headerNames: ['A', 'B'] };
  const source = { id: 'shop', slug: 'shop', name: 'Shop', enabled: true, provider: 'custom', type: 'api', api };
  write('sources/shop/config.json', source);
  await replay('source_credential_prompt', { sourceSlug: 'shop', mode: 'header' });
  await replay('source_oauth_trigger', { sourceSlug: 'shop' });
  await replay('source_test', { sourceSlug: 'shop' });
  // The array must match in length too. So of the three replayed calls only the first sends a
  // request, and its mode `header` has become `multi-header` because the source has two header
  // names.
  expect(heard).toMatchObject([{ sourceName: 'Shop', mode: 'multi-header', headerNames: ['A', 'B'] }]);
});

test('a report names the file of each issue, and a slug cannot lead out of its folder', async () => {
  const { call, write } = createTestSession();
  write('sources/shop/config.json', '{');
  // This is the file that `sources/../config.json` leads to. If the slug `..` were followed, the
  // check below would find it instead of reporting that the source does not exist.
  write('config.json', '{');
  expect(await call('config_validate', { target: 'sources' })).toEqual({
    text: expect.stringMatching(/^✗ Validation failed\n\nErrors:\n {2}- sources\/shop\/config.json: Invalid JSON/),
  });
  expect((await call('config_validate', { target: 'sources', sourceSlug: '..' })).text).toContain('does not exist');
  expect((await call('config_validate', { target: 'hooks' })).text).toMatch(/^✓ Validation passed\n\nWarnings:\n/);
  expect(await call('skill_validate', { skillSlug: '../My Skill' })).toEqual(refusal("→ Rename folder to 'my-skill'"));
});

test('a created skill is valid, and is not created twice', async () => {
  const { call, write } = createTestSession();
  // The quotes and the line break would spoil the front matter if they were written without
  // escaping. The validation after the creation shows that they are not.
  const skill = { slug: 'tidy', name: 'Say "tidy"', description: 'Tidies\nup', content: 'Tidy up.' };
  expect(await call('skill_validate', { skillSlug: 'tidy' })).toEqual(refusal('SKILL.md not found at'));
  expect((await call('create_skill', skill)).text).toContain('(tidy) created successfully');
  expect(await call('skill_validate', { skillSlug: 'tidy' })).toEqual({ text: '✓ Validation passed', isError: false });
  expect(await call('create_skill', skill)).toEqual(refusal('It may already exist'));
  expect(await call('create_skill', { ...skill, slug: '../x' })).toEqual(refusal('Invalid skill slug'));
  // Replaces the valid file, so the next validation must complain about the missing `name`.
  write('skills/tidy/SKILL.md', 'No front matter');
  expect(await call('skill_validate', { skillSlug: 'tidy' })).toEqual(refusal('skills/tidy/SKILL.md: name: '));
});

test('a template without a required field is rendered with a warning', async () => {
  const { call, write, folder } = createTestSession();
  const header = '<!-- @template issue\n@name Issue\n@required title, status, size -->';
  write('sources/shop/templates/issue.html', `${header}{{title}}`);
  // `status` is missing, while `size` is 0. The pattern below allows no second warning after the
  // one for `status`, so 0 must count as a given value.
  const input = { source: 'shop', template: 'issue', data: { title: '<A>', size: 0 } };
  // Both calls run at once with the same input and must not overwrite each other's output: two
  // files are expected below.
  const [{ text }] = await Promise.all([call('render_template', input), call('render_template', input)]);
  expect(text).toMatch(/^Rendered template: Issue\n.*⚠ Warnings:\n {2}- Missing required field: "status"\nThe/s);
  const files = readdirSync(join(folder, 'data')).map((name) => readFileSync(join(folder, 'data', name), 'utf8'));
  // The template's header is kept, and `<A>` is escaped for HTML. Both files have the same
  // content, so the order in which the folder is listed does not matter.
  expect(files).toEqual([`${header}&lt;A&gt;`, `${header}&lt;A&gt;`]);
  expect(await call('render_template', { ...input, source: '..' })).toEqual(refusal('Source ".." not found'));
  // This path leads back to the existing `issue.html`, so the refusal comes from the form of the
  // name and not from a missing file.
  expect(await call('render_template', { ...input, template: '../templates/issue' })).toEqual(refusal('not found for'));
});

test('an agent writes to agents that exist, and checks in on its own goals', async () => {
  for (const slug of ['clerk', 'judge']) createAgent('w', { slug, name: slug, systemPrompt: 'Work.' });
  const { id, keyResults } = createObjective('w', 'clerk', {
    title: 'Tidy',
    keyResults: [{ title: 'Files', targetValue: 9, unit: 'files' }],
  });
  const message = { toAgentSlug: 'judge', type: 'request', subject: 'Look', body: 'Please' };
  const progress = { objectiveId: id, keyResultId: keyResults[0]?.id, value: 3, note: 'So far' };

  // A test session has no agent by default, so both tools must refuse.
  const person = createTestSession();
  expect(await person.call('agent_message', message)).toEqual(refusal('No agent identity found'));
  expect(await person.call('update_goal_progress', progress)).toEqual(refusal('requires an agent session'));

  const { call } = createTestSession({ agentSlug: 'clerk' });
  expect(await call('agent_message', { ...message, toAgentSlug: 'jury' })).toEqual(refusal('clerk, judge'));
  // Each message claims to come from `judge`. The senders loaded below are all `clerk`, so the
  // session's own agent decides and not the input.
  for (let count = 0; count < 6; count++) await call('agent_message', { ...message, fromAgentSlug: 'judge' });
  expect(await call('agent_message', message)).toEqual(refusal('was blocked'));
  // Exactly six messages are stored: neither the one to the unknown `jury` nor the blocked seventh
  // left anything.
  expect(loadMessages('w').map(({ fromAgentSlug }) => fromAgentSlug)).toEqual(Array(6).fill('clerk'));

  expect(await call('update_goal_progress', { ...progress, keyResultId: 'x' })).toEqual(refusal('not found'));
  expect(await call('update_goal_progress', progress)).toEqual({
    text: 'Goal progress updated: value set to 3 (So far)',
  });
  // The one check-in is from the successful call; the refused one with key result `x` added none.
  expect(loadGoals('w', 'clerk').objectives[0]?.keyResults[0]?.checkInHistory).toMatchObject([{ sessionId: 's' }]);
});
