import { readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { updateLlmConnection } from '@zorva-agent/shared/config';
import { writeFile } from '@zorva-agent/shared/utils/test-folders';
import { expect, test } from 'vitest';
import { patch } from './test-backends.ts';
import { SLUG, TestChat, type Stage } from './test-stage.ts';

/** Tests for the backends whose models can change several files with one patch. */
export function testPatches(stage: Stage): void {
  async function start(mode: 'safe' | 'ask' | 'allow-all'): Promise<TestChat> {
    updateLlmConnection(SLUG, { models: [...stage.backend.models, 'gpt-5.3-codex'] });
    const chat = await TestChat.start(stage, mode);
    await chat.sessions.updateSessionModel(chat.id, 'gpt-5.3-codex');
    return chat;
  }
  const failed = (text: string) => ({ isError: true, toolResult: expect.stringContaining(text) });

  test('in Explore, a patch that contains a plan cannot change another file', async () => {
    const chat = await start('safe');
    const plans = join(chat.folder, 'plans');
    const plan = writeFile(join(plans, 'plan.md'), 'old\n');
    writeFile(join(chat.project, 'kept'), 'x\n');
    symlinkSync(chat.project, join(plans, 'link'));
    const note = [`*** Add File: ${plans}/note.md`, '+x'];
    const patches = [
      patch(...note, '*** Add File: made', '+x'),
      patch(...note, '   *** Add File: made', '+x'),
      patch(...note, '*** Delete File: kept'),
      patch(`*** Update File: ${plan}`, '*** Move to: made', '@@', '-old', '+new'),
      patch(`*** Add File: ${plans}/link/made.md`, '+x'),
    ];
    expect(await chat.call(...patches, patch(...note))).toMatchObject([
      ...patches.map(() => failed('[ERROR]')),
      { toolName: 'Edit', isError: false },
    ]);
    expect(['made', 'made.md', 'kept'].filter((name) => chat.has(name))).toEqual(['kept']);
  });

  test('a patch shows the changed lines of each file, also if it was added, deleted or moved', async () => {
    const chat = await start('allow-all');
    const inProject = (name: string) => join(chat.project, name);
    for (const name of ['edited', 'gone', 'moved']) writeFile(inProject(name), 'one\ntwo\nthree\n');
    const [call] = await chat.call(
      patch(
        ...['*** Delete File: gone', '*** Update File: edited', '@@', '-two', '+2'],
        ...['*** Add File: a b', '+one', '+', '*** Update File: moved', '*** Move to: there', '@@', ' one', '-two'],
      ),
    );
    const { fileResult } = call ?? {};
    const files = fileResult?.kind === 'changes' ? fileResult.files : [];
    expect(files.toSorted((a, b) => a.kind.localeCompare(b.kind))).toEqual([
      { kind: 'added', path: './a b', diff: '@@ -0,0 +1,2 @@\n+one\n+\n' },
      { kind: 'deleted', path: './gone', diff: '@@ -1,3 +0,0 @@\n-one\n-two\n-three\n' },
      { kind: 'edited', path: './edited', diff: '@@ -1,3 +1,3 @@\n one\n-two\n+2\n three\n' },
      { kind: 'moved', path: './there', formerPath: './moved', diff: '@@ -1,3 +1,2 @@\n one\n-two\n three\n' },
    ]);
  });

  test('the user is asked once for all files of a patch, and a configuration file cannot be changed in part', async () => {
    const chat = await start('ask');
    const rules = writeFile(join(chat.root, 'permissions.json'), '{}\n');
    writeFile(join(chat.project, 'old'), 'x\n');
    chat.replies = ['yes'];
    const results = await chat.call(
      patch(`*** Update File: ${rules}`, '@@', '-{}', '+{'),
      patch('*** Update File: old', `*** Move to: ${rules}`, '@@', '-x', '+{'),
      patch('*** Add File: a', '+1', '*** Update File: old', '*** Move to: b', '@@', '-x', '+2'),
    );
    expect(results).toMatchObject([failed('Add the file whole'), failed('Add the file whole'), { isError: false }]);
    const files = ['a', 'old', 'b'].map((name) => join(chat.project, name));
    expect(chat.questions).toMatchObject([{ type: 'file_write', command: files.join(', ') }]);
    expect([readFileSync(rules, 'utf8'), ...['a', 'old', 'b'].map((name) => chat.has(name))]).toEqual([
      '{}\n',
      true,
      false,
      true,
    ]);
  });
}
