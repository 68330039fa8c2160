import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { prepareToolInput } from './tool-input.ts';

const home = homedir();
const rootPath = mkdtempSync(join(home, 'workspace-'));
const project = mkdtempSync(join(home, 'project-'));
const context = { workspace: { id: 'w1', rootPath }, workingDirectory: project, cwd: project };

test.each([
  ['Write', { file_path: '~/a.md', content: '~/b' }, { file_path: `${home}/a.md`, content: '~/b' }],
  ['Grep', { path: '~', pattern: '~' }, { path: home, pattern: '~' }],
  ['Edit', { file_path: '/a.md\u00a0', path: ' ~/b' }, { file_path: '/a.md', path: `${home}/b` }],
  ['Read', { file_path: '~ann/$HOME/a.md' }, undefined],
  ['Bash', { path: '~/a', command: 'ls ~' }, undefined],
  ['mcp__crm__find', { query: 'x', _intent: '', _displayName: 'Find' }, { query: 'x' }],
  ['Read', 'no record', undefined],
])('%s runs with its real input: %j', (tool, input, updatedInput) => {
  expect(prepareToolInput(tool, input, context)).toEqual({ kind: 'ready', updatedInput });
});

test('a skill is called by the name of the plugin that has it', () => {
  const addSkill = (folder: string) => {
    mkdirSync(join(folder, 'commit'), { recursive: true });
    writeFileSync(join(folder, 'commit/SKILL.md'), '---\nname: Commit\ndescription: Commits\n---\nCommit.');
  };
  mkdirSync(join(rootPath, '.claude-plugin'));
  writeFileSync(join(rootPath, '.claude-plugin/plugin.json'), '{ "name": "work" }');
  const qualify = (skill: string) => {
    const result = prepareToolInput('Skill', { skill }, context);
    return result.kind === 'ready' && (result.updatedInput?.skill ?? 'as it was');
  };

  expect(qualify('commit')).toBe('work:commit');
  addSkill(join(home, '.agents/skills'));
  expect(qualify('work:commit')).toBe('.agents:commit');
  addSkill(join(rootPath, 'skills'));
  expect(['work:commit', '.agents:commit', '/commit', 'work:'].map(qualify)).toEqual([
    'as it was',
    'work:commit',
    'work:commit',
    'as it was',
  ]);
  addSkill(join(project, '.agents/skills'));
  expect(qualify('commit')).toBe('.agents:commit');
});

test('a write that would damage a configuration file does not run', () => {
  const file_path = join(rootPath, 'hooks.json').replace(home, '~');
  const result = prepareToolInput('write', { file_path: `${file_path} `, content: '{' }, context);
  expect(result).toMatchObject({ kind: 'refuse', reason: expect.stringContaining('hooks.json') });
});
