import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LabelConfig } from '@zorva-agent/core';
import { recordLog } from '@zorva-agent/shared/utils/test-log';
import { expect, test } from 'vitest';
import { loadStored, TestWorkspace } from '../session/test-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { applyAutoLabels } from './auto-labels.ts';

const workspace = new TestWorkspace();

async function addSessionWithRules(id: string, labels: LabelConfig[]) {
  const session = await workspace.addSession(id, { labels: ['issue::AB-1'] });
  const folder = join(session.workspace.rootPath, 'labels');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ version: 1, labels }));
  return session;
}

test('a message adds the missing labels, and a rule that searches endlessly is skipped', async () => {
  const warn = recordLog('warn');
  const session = await addSessionWithRules('one', [
    { id: 'endless', name: 'Endless', autoRules: [{ pattern: '^(\\w|\\d)+$' }] },
    { id: 'issue', name: 'Issue', autoRules: [{ pattern: '\\b([A-Z]{2,5}-\\d+)\\b' }] },
  ]);

  const text = `${'1'.repeat(99)} AB-1 AB-2`;
  applyAutoLabels(session, text);
  applyAutoLabels(session, text);
  const both = ['issue::AB-1', 'issue::AB-2'];
  expect(workspace.events).toEqual([{ type: 'labels_changed', sessionId: session.id, labels: both }]);
  expect(warn).toContainEqual([expect.stringContaining('"endless"'), expect.anything()]);
  await flushSession(session);
  expect(loadStored(session)?.labels).toEqual(both);
});

test('a thousand rules are applied within a second', async () => {
  const rules = Array.from({ length: 1000 }, (_, number) => ({ pattern: `(number ${number}) ` }));
  const session = await addSessionWithRules('two', [{ id: 'counted', name: 'Counted', autoRules: rules }]);
  const start = process.cpuUsage();
  applyAutoLabels(session, 'This is number 999 of them');
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
  expect(session.labels).toEqual(['issue::AB-1', 'counted::number 999']);
});
