/*
 * Checks how a tool call's input is adjusted or refused before permissions are judged. The cases
 * go through `prepareToolInput` with real folders, because the search for key files looks at the
 * disk.
 */
import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { toSkillName } from '../../utils/index.ts';
import { writeFile } from '../../utils/test-folders.ts';
import { prepareToolInput } from './tool-input.ts';

const home = homedir();
/**
 * Both folders lie inside the home folder, so that a test can write their paths with `~`.
 */
const rootPath = mkdtempSync(join(home, 'workspace-'));
const project = mkdtempSync(join(home, 'project-'));
const context = { workspace: { id: 'w1', rootPath }, workingDirectory: project, cwd: project };

// Only path fields of file tools are trimmed and expanded: `content`, `pattern` and the Bash
// command keep their `~`, and `~ann` stays as it is. `trim` also removes the no-break space.
test.each([
  ['Write', { file_path: '~/a.md', content: '~/b' }, { file_path: `${home}/a.md`, content: '~/b' }],
  ['Grep', { path: '~', pattern: '~' }, { path: home, pattern: '~' }],
  ['Edit', { file_path: '/a.md\u00a0', path: ' ~/b' }, { file_path: '/a.md', path: `${home}/b` }],
  ['Read', { file_path: '~ann/$HOME/a.md' }, undefined],
  ['Bash', { path: '~/a', command: 'ls ~' }, undefined],
  ['mcp__crm__find', { query: 'x', _intent: '', _displayName: 'Find' }, { query: 'x' }],
  ['Read', 'no record', undefined],
])('%s runs with its adjusted input: %j', (tool, input, updatedInput) => {
  // `toEqual` ignores undefined properties, so an undefined `updatedInput` also matches a result
  // without that key.
  expect(prepareToolInput(tool, input, context)).toEqual({ kind: 'ready', updatedInput });
});

// The exclusion names only key files found in the searched folders: `api` yields just
// `.env.local`, and `src` yields nothing. An existing `!*.md` is merged into it, whereas `*.ts`
// stays unchanged.
test.each([
  [{ pattern: 'x' }, '!{.env,.env.local}'],
  [{ pattern: 'x', paths: ['api'] }, '!{.env.local}'],
  [{ pattern: 'x', glob: '!*.md' }, '!{*.md,.env,.env.local}'],
  [{ pattern: 'x', glob: '*.ts' }, undefined],
  [{ pattern: 'x', glob: '.e*' }, undefined],
  [{ pattern: 'x', path: 'src' }, undefined],
])('a search in Explore mode skips the keys of a project: %j', (input, glob) => {
  for (const file of ['.env', '.env.example', 'api/.env.local', 'src/a.ts']) writeFile(join(project, file));
  const updatedInput = glob && { ...input, glob };
  expect(prepareToolInput('Grep', input, { ...context, isExplore: true })).toEqual({ kind: 'ready', updatedInput });
  expect(prepareToolInput('Grep', input, context)).toEqual({ kind: 'ready' });
});

test('an agent has the skills that it was given, also those with a Japanese name', () => {
  const call = (skill: string) =>
    prepareToolInput('Skill', { skill }, { ...context, skillSlugs: ['commit', '議事録'] });
  const reason = 'This skill is not assigned to you. Your skills: commit, 議事録';
  expect(call('review')).toEqual({ kind: 'refuse', reason });
  // Assigned slugs are converted with `toSkillName` before the comparison, so the converted name
  // matches even behind the `work:` prefix.
  for (const skill of ['commit', `work:${toSkillName('議事録')}`]) expect(call(skill)).toEqual({ kind: 'ready' });
});

test('a write that would damage a configuration file does not run', () => {
  // The tilde, the trailing space and the lower-case tool name must all be normalized before the
  // config check sees the call.
  const file_path = join(rootPath, 'hooks.json').replace(home, '~');
  const result = prepareToolInput('write', { file_path: `${file_path} `, content: '{' }, context);
  expect(result).toMatchObject({ kind: 'refuse', reason: expect.stringContaining('hooks.json') });
});
