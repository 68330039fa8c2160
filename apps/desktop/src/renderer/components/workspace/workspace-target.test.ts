/*
 * Checks which folder `findWorkspaceTarget` proposes for a name, and when it reports a problem
 * instead of trying a numbered name.
 */
import { expect, test, vi } from 'vitest';
import { findWorkspaceTarget } from './workspace-target.ts';

test.each([
  ['My Project', { path: 'my-project' }],
  ['2026', { path: '2026' }],
  ['AI', { path: 'ai', problem: 'A workspace named "ai" already exists' }],
  ['AI開発', { path: 'ai-2' }],
  ['仕事2', { path: 'workspace-2' }],
  ['!?', { path: 'workspace-2' }],
])('the folder for "%s", if "ai" and "workspace" already exist', async (name, target) => {
  // Returns the path unchanged, so the expected paths are exactly the slugs that were asked for.
  const checkWorkspaceSlug = async (path: string) => ({ path, exists: ['ai', 'workspace'].includes(path) });
  vi.stubGlobal('appBridge', { checkWorkspaceSlug });
  expect(await findWorkspaceTarget(name)).toEqual(target);
});
