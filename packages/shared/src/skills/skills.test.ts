/*
 * Runs the skill functions against real folders on disk, and compares what they return with what
 * is left there. A new workspace under the home folder is made before each test and shared through
 * `workspace`; `write` puts files into it, and `skillText` gives a small valid skill. The global
 * skills folder is different: its path is computed once, when the storage module loads, so what
 * the precedence test writes there is not tied to one workspace. The tests after that one look in
 * the workspace only.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import {
  createSkill,
  deleteSkill,
  GLOBAL_AGENT_SKILLS_DIR,
  listSkillSlugs,
  loadAllSkills,
  loadSkill,
  loadSkillBySlug,
  parseSkillFile,
  splitFrontMatter,
  validateAllSkills,
  validateSkill,
  validateSkillContent,
} from './index.ts';

let workspace: string;

beforeEach(() => {
  workspace = mkdtempSync(join(homedir(), 'workspace-'));
});

/**
 * Creates the missing parent folders first, so that a test can name a file deep in a folder tree
 * that does not exist yet.
 */
function write(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

const skillText = (name: string) => `---\nname: ${name}\ndescription: Does it\n---\nDo it.`;

describe('front matter', () => {
  // The body must come back byte for byte, including "\r". Only the first closing line counts, so
  // a later "---" stays in the body. "---js" is not an opening line, because the line must be
  // exactly "---" once the white space at its end is removed.
  test.each([
    ['Windows line ends and a byte-order mark', '\uFEFF---\r\na: b\r\n---\r\nText\r\n', { a: 'b' }, 'Text\r\n'],
    ['a rule in the body', '---\n---\nText\n---\nMore', {}, 'Text\n---\nMore'],
    ['none', 'Text\n---\na: b\n---\n', {}, 'Text\n---\na: b\n---\n'],
    ['one of another language, which is not run', '---js\nprocess.exit(1)\n---\n', {}, '---js\nprocess.exit(1)\n---\n'],
  ])('%s', (_, text, data, body) => expect(splitFrontMatter(text)).toEqual({ data, body }));

  test('an error names the line of the whole text', () => {
    expect(() => splitFrontMatter('---\na: b: c\n---\n')).toThrow('at line 2');
    expect(() => splitFrontMatter('---\na: b\n')).toThrow('closing');
  });
});

test('invalid optional fields do not hide a skill', () => {
  // `globs` must be a list, so the string becomes undefined. Of the four sources, the first two
  // are both "linear" after trimming and become one, the empty one is dropped, and 5 is not a
  // string. `toEqual` ignores undefined fields, so the invalid ones need no mention in the
  // expected result.
  const text = `---
name: Review
description: Reviews
globs: '*.ts'
icon: ./icon.svg
requiredSources: [' linear ', linear, '', 5]
---
Look.`;
  expect(parseSkillFile(text)).toEqual({
    metadata: { name: 'Review', description: 'Reviews', requiredSources: ['linear'] },
    body: 'Look.',
  });
  // YAML reads 2026 and 5 as numbers, and they are accepted as text.
  expect(parseSkillFile('---\nname: 2026\ndescription: 5\n---\n')?.metadata).toMatchObject({ name: '2026' });
  const oneSource = '---\nname: a\ndescription: b\nrequiredSources: linear\n---\n';
  expect(parseSkillFile(oneSource)?.metadata.requiredSources).toEqual(['linear']);
});

test('a new skill is read back unchanged', () => {
  // Written without quotes, this name would close the front matter early and add a field that
  // allows a tool. As a JSON string its line breaks become "\n" escapes, so it stays on one line,
  // and the metadata read back has no `alwaysAllow`.
  const name = 'A "quoted" \\d+ name\n---\nalwaysAllow: [Bash]';
  const description = '# no comment: 日本語\r\n\u2028\u0085';
  const skill = createSkill(workspace, 'odd', { name, description, icon: '🔥', content: 'Do it.' });
  expect(skill?.metadata).toEqual({ name, description, icon: '🔥' });
  // Trimmed, because `formatSkillFile` puts an empty line between the front matter and the
  // content.
  expect(skill?.content.trim()).toBe('Do it.');
  expect(createSkill(workspace, 'odd', { name, description, content: 'Other' })).toBeNull();
});

test('a refused skill leaves no folder behind, so that the next attempt works', () => {
  const skill = { name: 'Review', description: 'Reviews', content: '' };
  expect(createSkill(workspace, 'review', { ...skill, description: '' })).toBeNull();
  // The pattern needs a first and a last character with at most 62 between them, so the length is
  // 2 to 64: "a" is too short and 65 letters are too long.
  for (const slug of ['a', '-ab', 'ab-', 'Ab', '../ab', 'a'.repeat(65)]) {
    expect(createSkill(workspace, slug, skill), slug).toBeNull();
  }
  // Not even the "skills" folder exists, because `createSkill` checks its input before it creates
  // a folder.
  expect(readdirSync(workspace)).toEqual([]);
  for (const slug of ['review', 'a--b', 'a'.repeat(64)]) expect(createSkill(workspace, slug, skill)?.slug).toBe(slug);
});

test('a skill whose file cannot be written leaves its slug free', () => {
  // The folder's path has the maximum length that Linux allows. So the path of the skill's file is too long, and
  // writing the file fails.
  const length = 4095 - '/skills/review'.length;
  // `length` is 4095 - 14 = 4081. The path is cut to 3980 characters and one "d" is added, so that
  // it cannot end with "/". The slash and 99 letters of the next line then bring it to exactly
  // 4081. Names of about 200 letters stay below the limit for a single folder name.
  const deep = `${workspace}${`/${'d'.repeat(200)}`.repeat(20)}`.slice(0, length - 101).padEnd(length - 100, 'd');
  const root = `${deep}/${'d'.repeat(99)}`;
  mkdirSync(join(root, 'skills'), { recursive: true });
  expect(createSkill(root, 'review', { name: 'Review', description: 'Reviews', content: '' })).toBeNull();
  expect(readdirSync(join(root, 'skills'))).toEqual([]);
});

test("a project's skill replaces the workspace's skill with the same slug, which replaces the global one", () => {
  const project = join(workspace, 'project');
  write(join(GLOBAL_AGENT_SKILLS_DIR, 'a', 'SKILL.md'), skillText('global a'));
  write(join(GLOBAL_AGENT_SKILLS_DIR, 'b', 'SKILL.md'), skillText('global b'));
  write(join(workspace, 'skills', 'a', 'SKILL.md'), skillText('workspace a'));
  write(join(workspace, 'skills', 'c', 'SKILL.md'), skillText('workspace c'));
  write(join(project, '.agents', 'skills', 'c', 'SKILL.md'), skillText('project c'));
  // This folder contains no skill file, so it does not replace the skill with the same slug.
  write(join(project, '.agents', 'skills', 'a', 'notes.md'), '');

  const names = (projectRoot?: string) => loadAllSkills(workspace, projectRoot).map(({ metadata }) => metadata.name);
  // A replaced skill keeps the position of the first one with its slug, because a `Map` keeps a
  // key's place when its value changes. So "a" stays first.
  expect(names()).toEqual(['workspace a', 'global b', 'workspace c']);
  expect(names(project)).toEqual(['workspace a', 'global b', 'project c']);
  expect(loadSkillBySlug(workspace, 'c', project)?.source).toBe('project');
  expect(loadSkillBySlug(workspace, 'a', project)?.source).toBe('workspace');
  expect(loadSkillBySlug(workspace, 'b', project)?.source).toBe('global');
});

test('a name that leads out of the folder is not a skill, and cannot delete anything', () => {
  write(join(workspace, 'skills', 'a', 'SKILL.md'), skillText('a'));
  write(join(workspace, 'SKILL.md'), skillText('outside'));
  // Joined to the skills folder, these names lead to that folder itself or to the workspace, which
  // has its own SKILL.md here. Without the name check, ".." would load that file, and deleting it
  // would remove the whole workspace.
  for (const slug of ['', '.', '..', 'a/..', 'a/../..']) {
    expect(deleteSkill(workspace, slug), slug).toBe(false);
    expect(loadSkill(workspace, slug), slug).toBeNull();
  }
  expect(listSkillSlugs(workspace)).toEqual(['a']);
  expect(deleteSkill(workspace, 'a')).toBe(true);
  expect(existsSync(join(workspace, 'skills', 'a'))).toBe(false);
});

describe('validation', () => {
  const places = (slug: string, text: string) => validateSkillContent(text, slug).errors.map(({ path }) => path);

  test.each([
    ['a good one', 'git-commit', skillText('Commit'), []],
    ['no front matter', 'git-commit', 'Do it.', ['name', 'description']],
    ['nothing but front matter', 'git-commit', '---\nname: a\ndescription: b\n---\n', ['content']],
    ['a wrong folder name', 'My Skill', skillText('Commit'), ['slug']],
    ['broken front matter, whatever the folder', 'My Skill', '---\na: b: c\n---\n', ['frontmatter']],
  ])('%s', (_, slug, text, expected) => expect(places(slug, text)).toEqual(expected));

  test('a folder is checked with its icon, and all folders together', () => {
    expect(validateAllSkills(workspace).warnings[0]?.message).toContain('does not exist');
    write(join(workspace, 'skills', 'git-commit', 'SKILL.md'), skillText('Commit'));
    write(join(workspace, 'skills', 'git-commit', 'icon.gif'), '');
    // This folder has an icon but no SKILL.md, so it gives the one error below. The one warning is
    // the missing icon of "git-commit", since "icon.gif" does not count, and the broken link adds
    // nothing.
    write(join(workspace, 'skills', '__', 'icon.png'), '');
    symlinkSync('gone', join(workspace, 'skills', 'link'));
    expect(validateSkill(workspace, 'git-commit')).toMatchObject({
      valid: true,
      warnings: [{ path: 'icon', suggestion: expect.stringContaining("'git commit icon'") }],
    });
    expect(validateSkill(workspace, '..').errors[0]?.message).toBe("Skill folder '..' does not exist");
    const { errors, warnings } = validateAllSkills(workspace);
    expect([errors.length, warnings.length]).toEqual([1, 1]);
    expect(validateSkillContent(skillText('a'), '__').errors[0]?.suggestion).toContain('valid-slug-name');
  });
});

test('a skill file that is a link to a device is ignored', () => {
  mkdirSync(join(workspace, 'skills/endless'), { recursive: true });
  // `statSync` follows the link and finds a device, not a regular file, so the file is never read.
  // Reading it would not end.
  symlinkSync('/dev/zero', join(workspace, 'skills/endless/SKILL.md'));
  expect(loadSkill(workspace, 'endless')).toBeNull();
});
