/*
 * Checks `keepOutOfCommits` by its effect on real programs: git lists the untracked files that are
 * not ignored, and ripgrep lists the files that a search would read. Each test builds a temporary
 * repository, runs the function and compares these lists. `labels/config.json` serves as the file
 * that must stay visible.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFile } from '../utils/test-folders.ts';
import { keepOutOfCommits } from './private-files.ts';

/**
 * The name and email are passed with each command, because a commit needs them and the machine may
 * have none configured.
 */
const run = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=Ann', '-c', 'user.email=ann@a.test', ...args], {
    encoding: 'utf8',
  }).trim();

/** Returns the files that the next commit would contain. */
const uncommitted = (folder: string) => run(folder, 'ls-files', '--others', '--exclude-standard').split('\n');

const runtimeFolder = dirname(createRequire(import.meta.url).resolve('@anthropic-ai/claude-agent-sdk'));
const searchProgram = join(runtimeFolder, 'vendor/ripgrep', `${process.arch}-${process.platform}`, 'rg');

/** Returns the files that the search program of an agent reads. */
const search = (folder: string, ...places: string[]) =>
  execFileSync(searchProgram, ['--files', '--sort=path', ...places], {
    cwd: folder,
    encoding: 'utf8',
  })
    .trim()
    .split('\n');

/**
 * The folder `one` has no dated name, so it counts as a session only because it contains
 * `session.jsonl`.
 */
function fillWorkspace(rootPath: string): void {
  for (const file of ['labels/config.json', 'sessions/one/session.jsonl', 'events.jsonl']) {
    writeFile(join(rootPath, file), '{}');
  }
}

// The bracket in `my [work]` would start a character class in an exclude pattern. The event log's
// pattern therefore has to be `/my \[work]/events.jsonl`.
test.each([
  ['the repository itself', '.', 'before'],
  ['a folder in the repository', 'my [work]', 'before'],
  ['a folder that becomes a repository later', '.', 'after'],
])('conversations stay out of the commits of %s', async (_, folder, created) => {
  const repository = mkdtempSync(join(homedir(), 'repository-'));
  const rootPath = join(repository, folder);
  fillWorkspace(rootPath);
  if (created === 'before') run(repository, 'init');
  await keepOutOfCommits(rootPath);
  // The first call could already write `sessions/.gitignore`, but the event log's pattern goes
  // into the repository's own exclude list. So that file stays visible until a call after `init`.
  if (created === 'after') {
    run(repository, 'init');
    expect(uncommitted(rootPath)).toEqual(['events.jsonl', 'labels/config.json']);
    await keepOutOfCommits(rootPath);
  }
  expect(uncommitted(rootPath)).toEqual(['labels/config.json']);
});

test.each(['new', 'from an earlier version'])(
  'a search finds the files of a session only if it starts in the folder of the session (%s)',
  async (kind) => {
    const rootPath = mkdtempSync(join(homedir(), 'repository-'));
    fillWorkspace(rootPath);
    // By default, ripgrep obeys `.gitignore` files only inside a git repository.
    run(rootPath, 'init');
    const session = join(rootPath, 'sessions/one');
    writeFile(join(session, 'attachments/report.md'), '{}');
    // This pattern matches names at every depth, so it would also hide the files from a search
    // within the session. It is one of `OWN_PATTERNS`, so the call replaces it.
    if (kind !== 'new') writeFile(join(rootPath, 'sessions/.gitignore'), '*\n');
    await keepOutOfCommits(rootPath);
    const files = ['attachments/report.md', 'session.jsonl'];
    expect(search(session)).toEqual(files);
    expect(search(rootPath, session)).toEqual(files.map((file) => join(session, file)));
    expect(search(rootPath)).toEqual(['labels/config.json']);
    expect(uncommitted(rootPath)).toEqual(['labels/config.json']);
  },
);

test('in a folder with the source code of a project, only the sessions are hidden', async () => {
  const rootPath = mkdtempSync(join(homedir(), 'repository-'));
  run(rootPath, 'init');
  writeFile(join(rootPath, 'sessions/login.ts'), 'x');
  // Only `login.ts` is tracked, since the other files are created afterwards. As it is no session,
  // the pattern for dated folders is chosen, which hides `261228-calm-river` but not `store`.
  run(rootPath, 'add', '.');
  writeFile(join(rootPath, 'sessions/store/memory.ts'), 'x');
  writeFile(join(rootPath, 'sessions/261228-calm-river/session.jsonl'), '{}');
  await keepOutOfCommits(rootPath);
  expect(uncommitted(rootPath)).toEqual(['sessions/store/memory.ts']);
});

test('a person can empty the list of ignored files to share the sessions', async () => {
  const rootPath = mkdtempSync(join(homedir(), 'repository-'));
  fillWorkspace(rootPath);
  run(rootPath, 'init');
  // An empty text is not among `OWN_PATTERNS`, so the file counts as a person's choice and is left
  // alone.
  writeFile(join(rootPath, 'sessions/.gitignore'), '');
  await keepOutOfCommits(rootPath);
  expect(uncommitted(rootPath)).toContain('sessions/one/session.jsonl');
});

test('new conversations stay visible in a repository that already contains some, also in a worktree', async () => {
  const repository = mkdtempSync(join(homedir(), 'repository-'));
  fillWorkspace(repository);
  run(repository, 'init');
  run(repository, 'add', 'sessions');
  run(repository, 'commit', '-m', 'Share');
  const worktree = join(repository, '../worktree');
  run(repository, 'worktree', 'add', worktree);
  mkdirSync(join(worktree, 'sessions/two'));
  writeFile(join(worktree, 'sessions/two/session.jsonl'));
  writeFile(join(worktree, 'events.jsonl'));
  // No ignore file is written while git tracks a conversation, so the second call has to ask git
  // again and reach the same result.
  for (let starts = 0; starts < 2; starts++) await keepOutOfCommits(worktree);
  expect(uncommitted(worktree)).toEqual(['sessions/two/session.jsonl']);
});
