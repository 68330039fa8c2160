/*
 * Checks that `Glob` and `Grep` find the same files whichever folder the shell is in. The fake
 * model makes all calls in one turn, and the turn is repeated with the shell above, in and below
 * the project, and without a working folder.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createTestAgent, prepareFakeModel, readTurn } from './test-agent.ts';

const provider = await prepareFakeModel();
afterAll(() => provider.close());

test('a glob applies to the searched folder, wherever the shell is', async () => {
  const parent = mkdtempSync(join(homedir(), 'work-'));
  // The space, brackets and comma have a meaning in globs or separate them, so the folder's name
  // must not be read as a pattern.
  const project = join(parent, 'my [shop], 店');
  const files = ['api/old/api/package.json', 'api/package.json', 'src/b.ts', 'web/package.json', 'web/src/a.ts'];
  for (const file of files) {
    mkdirSync(dirname(join(project, file)), { recursive: true });
    writeFileSync(join(project, file), 'text');
  }
  const packages = ['api/package.json', 'web/package.json'];
  const cases: [tool: string, input: Record<string, string>, found: string[]][] = [
    ['Glob', { pattern: '*/package.json', path: project }, packages],
    ['Glob', { pattern: './src/*', path: project }, ['src/b.ts']],
    ['Glob', { pattern: 'src/*', path: join(project, 'web') }, ['web/src/a.ts']],
    ['Glob', { pattern: `${project.replace(/[[\]]/g, '?')}/*/src/*.ts` }, ['web/src/a.ts']],
    ['Glob', { pattern: '*/*.{json,md}', path: project }, packages],
    ['Glob', { pattern: '**/b.ts', path: project }, ['src/b.ts']],
    ['Grep', { pattern: 'text', glob: 'web/src/*,src/*', path: project }, ['src/b.ts', 'web/src/a.ts']],
  ];
  const tools = cases.map(([name, input]) => ({ name, input }));
  provider.use({ when: 'Search', reply: [{ tools }, { text: 'Done' }] });
  for (const workingDirectory of [parent, project, join(project, 'api'), undefined]) {
    const { agent } = createTestAgent({ workingDirectory });
    const events = await readTurn(agent.chat('Search'));
    // The results arrive in any order.
    const calls = events.flatMap((event) => (event.type === 'tool_start' ? event.toolUseId : []));
    const results = new Map(
      events.flatMap((event) => (event.type === 'tool_result' ? [[event.toolUseId, event.result]] : [])),
    );
    // The set drops repeated start events of a call and keeps the order of the first ones, which
    // is compared with the order of the cases.
    const found = [...new Set(calls)].map((id) => {
      const paths = results
        .get(id)
        ?.split('\n')
        .map((line) => resolve(workingDirectory ?? '/', line));
      // Filtering the known files gives a fixed order, however the tool sorts its results.
      return files.filter((file) => paths?.includes(join(project, file)));
    });
    expect(found, workingDirectory).toEqual(cases.map((each) => each[2]));
  }
});
