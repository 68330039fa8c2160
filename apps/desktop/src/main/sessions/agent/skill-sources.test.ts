/*
 * Tests that using a skill enables the sources it requires, with real source and skill files in a
 * test workspace.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createSource } from '@zorva-agent/shared/sources';
import { expect, test } from 'vitest';
import { TestWorkspace } from '../session/test-session.ts';
import { enableSkillSources } from './skill-sources.ts';

test('a skill enables the usable sources that it needs', async () => {
  const workspace = new TestWorkspace();
  const session = await workspace.addSession('261221-brave-otter', { enabledSourceSlugs: ['notes'] });
  const { rootPath } = session.workspace;
  // The sources have an icon, because the application would otherwise download a logo.
  const folder = { icon: '📁', provider: 'filesystem', type: 'local', local: { path: rootPath } } as const;
  await createSource(rootPath, { name: 'Notes', ...folder });
  await createSource(rootPath, { name: 'Plans', ...folder });
  await createSource(rootPath, { name: 'Off', enabled: false, ...folder });
  const skill = join(rootPath, 'skills/review');
  mkdirSync(skill, { recursive: true });
  // Covers four cases: notes is already enabled, missing does not exist, off is disabled, and only
  // plans is left to be added. The quotes keep YAML parsers from reading off as false.
  const needed = 'requiredSources: [notes, missing, "off", plans]';
  writeFileSync(join(skill, 'SKILL.md'), `---\nname: Review\ndescription: Reviews\n${needed}\n---\nReview`);

  // The unknown skill must not keep the sources of the next one from being enabled.
  await enableSkillSources(session, ['unknown', 'review']);
  // Changes nothing, so the single event expected below also shows that no second one is sent.
  await enableSkillSources(session, ['review']);
  const enabledSourceSlugs = ['notes', 'plans'];
  expect(workspace.events).toEqual([{ type: 'sources_changed', sessionId: session.id, enabledSourceSlugs }]);
  expect(session.enabledSourceSlugs).toEqual(enabledSourceSlugs);
});
