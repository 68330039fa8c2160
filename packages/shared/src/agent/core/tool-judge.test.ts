/*
 * Runs two writes through a real `ToolJudge` and `PermissionManager`, with a callback that answers
 * yes to every question. Between the second question and its answer the link gets a new target,
 * which the judge must notice by evaluating the call again.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { PermissionManager } from '../permission-manager.ts';
import { SourceManager } from './source-manager.ts';
import { ToolJudge } from './tool-judge.ts';

test('a yes does not cover another file to which the link was changed in the meantime', async () => {
  const root = mkdtempSync(join(homedir(), 'workspace-'));
  const [project, link] = [join(root, 'project'), join(root, 'project/log.md')];
  mkdirSync(project);
  const permissionManager = new PermissionManager({
    sessionId: 'calm-river',
    workspaceRootPath: root,
    plansFolderPath: join(root, 'plans'),
    dataFolderPath: join(root, 'data'),
    getActiveSourceSlugs: () => [],
    getWorkingDirectory: () => project,
  });
  // Runs while a question is open. It does nothing during the first write.
  let beforeAnswer = () => {};
  const judge: ToolJudge = new ToolJudge(
    {
      workingFolder: project,
      readToolHints: async () => ({}),
      onPermissionRequest({ requestId }) {
        beforeAnswer();
        // The id must come from the request: both writes pass `id`, and the judge renames a
        // repeated one.
        queueMicrotask(() => judge.answer(requestId, true));
      },
    },
    {
      config: { workspace: { id: 'work', name: 'Work', rootPath: root, createdAt: 1 } },
      permissionManager,
      sourceManager: new SourceManager(),
    },
  );
  const write = () => judge.judge('id', 'Write', { file_path: link, content: 'x' }, project);
  symlinkSync('notes.md', link);
  expect(await write()).toMatchObject({ kind: 'ready', wasAsked: true });
  beforeAnswer = () => {
    rmSync(link);
    // Relative to `project`, this target is `.profile` in `root`, so the yes no longer fits.
    symlinkSync('../.profile', link);
  };
  expect(await write()).toMatchObject({ kind: 'refuse', reason: expect.stringContaining(join(root, '.profile')) });
});
