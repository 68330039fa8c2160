/*
 * Takes one stored session through the states of a plan: none, waiting, and released. The steps
 * build on each other, because each reads what the previous one has stored in a new temporary
 * workspace.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { getSessionFilePath } from './folders.ts';
import { getPendingPlanExecution, markCompactionComplete, setPendingPlanExecution } from './pending-plan.ts';
import { saveSession } from './persistence-queue.ts';

test('A pending plan waits for the compaction; without one, the end of a compaction changes nothing', async () => {
  const workspace = mkdtempSync(join(homedir(), 'workspace-'));
  const id = 'with-a-plan';
  await saveSession({ id, workspaceRootPath: workspace, createdAt: 1, messages: [] });
  const file = getSessionFilePath(workspace, id);
  const before = readFileSync(file, 'utf8');
  await markCompactionComplete(workspace, id);
  // Compares the whole text, so that even a new time in the header would count as a change.
  expect(readFileSync(file, 'utf8')).toBe(before);
  await setPendingPlanExecution(workspace, id, '/plan.md');
  expect(getPendingPlanExecution(workspace, id)).toEqual({ planPath: '/plan.md', awaitingCompaction: true });
  await markCompactionComplete(workspace, id);
  // The path must survive, because only the flag changes.
  expect(getPendingPlanExecution(workspace, id)).toEqual({ planPath: '/plan.md', awaitingCompaction: false });
});
