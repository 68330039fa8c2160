import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFile } from '../utils/test-folders.ts';
import { keepOutOfCommits } from './private-files.ts';

const run = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=Ann', '-c', 'user.email=ann@a.test', ...args], {
    encoding: 'utf8',
  }).trim();

/** Returns the files that the next commit would contain. */
const uncommitted = (folder: string) => run(folder, 'ls-files', '--others', '--exclude-standard').split('\n');

function fillWorkspace(rootPath: string): void {
  for (const file of ['labels/config.json', 'sessions/one/session.jsonl', 'events.jsonl']) {
    writeFile(join(rootPath, file), '{}');
  }
}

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
  if (created === 'after') {
    run(repository, 'init');
    expect(uncommitted(rootPath)).toEqual(['events.jsonl', 'labels/config.json']);
    await keepOutOfCommits(rootPath);
  }
  expect(uncommitted(rootPath)).toEqual(['labels/config.json']);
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
  for (let starts = 0; starts < 2; starts++) await keepOutOfCommits(worktree);
  expect(uncommitted(worktree)).toEqual(['sessions/two/session.jsonl']);
});
