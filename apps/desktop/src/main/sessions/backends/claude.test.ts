import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { claude } from './test-backends.ts';
import { testConversations } from './test-conversations.ts';
import { testPermissions } from './test-permissions.ts';
import { prepareStage, TestChat } from './test-stage.ts';

const stage = await prepareStage(claude);

testPermissions(stage);
testConversations(stage);

test('after a turn that has left a command in the background, the next one knows the conversation', async () => {
  const chat = await TestChat.start(stage, 'allow-all');
  const command = 'until [ -e over ]; do sleep 0.1; done';
  await chat.call({ name: 'Bash', input: { command, run_in_background: true } });
  expect(await chat.send('And now?', { text: 'It still runs' })).toMatchObject([{ content: 'It still runs' }]);
  expect(chat.lastRequest()).toContain(command);
  const isRunning = () => chat.processes().some(({ commandLine }) => commandLine.includes(command));
  expect(isRunning()).toBe(true);
  writeFileSync(join(chat.project, 'over'), '');
  await expect.poll(isRunning).toBe(false);
});
