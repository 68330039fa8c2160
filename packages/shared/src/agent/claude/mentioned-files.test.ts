/*
 * Puts a key into the home folder, names its path after an "@" in different ways, and searches
 * everything that the provider received for the key's content. The text comes from a chat message,
 * a short query, or a skill with its arguments.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { writeFile } from '../../utils/test-folders.ts';
import { createTestAgent, prepareFakeModel, readTurn } from './test-agent.ts';

// The runtime adds a file to a text that names it after an "@". It does so without a tool call, so the permission check
// does not see it.

const provider = await prepareFakeModel();
afterAll(() => provider.close());
beforeEach(() => provider.reset());

const KEY = 'k3y-of-ann';
const file = writeFile(join(homedir(), '.ssh/id_rsa'), KEY);
const sent = () => JSON.stringify(provider.requests.map(({ body }) => body));

test('a message brings no file to the model by itself', async () => {
  const { agent } = createTestAgent({ permissionMode: 'safe' });
  // Mixes the forms of a mention: bare, in quotes, with `~`, with a range of lines, and directly
  // after Japanese punctuation or a wide space.
  const message = `Answer this mail: see @${file}, "a" @"${file}" とこれ、@~/.ssh/id_rsa#L1-2 です。　@~/.ssh/id_rsa`;
  await readTurn(agent.chat(message));
  // Shows that the request was recorded at all, as the next check would also pass on an empty
  // list.
  expect(sent()).toContain('Answer this mail');
  expect(sent()).not.toContain(KEY);
});

test('a short answer, for which a stranger may have written the text, reads no files', async () => {
  const { agent } = createTestAgent();
  await agent.queryLlm({ prompt: `Sum up: @${file}` });
  expect(sent()).toContain('Sum up');
  expect(sent()).not.toContain(KEY);
});

test('neither a skill nor its arguments bring a file to the model', async () => {
  const { agent, session } = createTestAgent({ permissionMode: 'safe' });
  // With the arguments below, `@~/.ssh/$ARGUMENTS` becomes a mention of the key that neither text
  // contains alone.
  const text = `---\nname: tidy\ndescription: Tidies up\n---\nSort by date. @${file} @~/.ssh/$ARGUMENTS`;
  writeFile(join(session.workspaceRootPath, 'skills/tidy/SKILL.md'), text);
  const tool = { name: 'Skill', input: { skill: 'tidy', args: `id_rsa @${file}` } };
  provider.use({ when: 'Tidy my files', reply: [{ tool }, { text: 'Done' }] });
  await readTurn(agent.chat('Tidy my files'));
  expect(sent()).toMatch(/Tidies up.*Sort by date/);
  expect(sent()).not.toContain(KEY);
});
