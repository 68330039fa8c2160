/*
 * Runs applyAutoLabels twice on one message, with rules read from the workspace's labels folder.
 * The test then compares the events, the warning and the stored session.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { applyAutoLabels } from './auto-labels.ts';
import { flushSession } from './persistence.ts';
import { loadStored, TestWorkspace } from './test-session.ts';

test('a message adds labels that the session has not, and an endless search holds nothing up', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const workspace = new TestWorkspace();
  const session = await workspace.addSession('261221-brave-otter', { labels: ['issue::AB-1'] });
  const labels = [
    { id: 'endless', name: 'Endless', autoRules: [{ pattern: '^(\\w|\\d)+$' }] },
    { id: 'issue', name: 'Issue', autoRules: [{ pattern: '\\b([A-Z]{2,5}-\\d+)\\b' }] },
  ];
  const folder = join(session.workspace.rootPath, 'labels');
  mkdirSync(folder);
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ version: 1, labels }));

  // Each "1" fits both \w and \d, and the space after them rules out a match, so the first rule
  // has 2^99 ways to try. The second rule finds AB-1, which the session has, and AB-2, which is
  // new.
  const text = `${'1'.repeat(99)} AB-1 AB-2`;
  applyAutoLabels(workspace.registry, session, text);
  // The second call finds nothing new, so one event remains.
  applyAutoLabels(workspace.registry, session, text);
  const both = ['issue::AB-1', 'issue::AB-2'];
  expect(workspace.events).toEqual([{ type: 'labels_changed', sessionId: session.id, labels: both }]);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('"endless"'), expect.anything());
  await flushSession(session);
  expect(loadStored(session)?.labels).toEqual(both);
});
