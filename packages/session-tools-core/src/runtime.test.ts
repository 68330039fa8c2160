/*
 * Runs the session tools through an agent whose model is a fake provider with scripted replies. A
 * test starts a session, makes the model call tools in one message, and checks the results, the
 * written files, the requests at the provider or the running processes. All tests share the
 * provider, so replies and requests are told apart by the text of the message.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionMode } from '@zorva-agent/core';
import type { ToolCall } from '@zorva-agent/fake-provider';
import { createTestAgent, prepareFakeModel, readTurn } from '@zorva-agent/shared/agent/test-agent';
import { findProcessesWith } from '@zorva-agent/shared/utils';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { configureSessionTools } from './index.ts';
import { createTestSession } from './test-session.ts';

// Tests the tools through the real Claude runtime.

const provider = await prepareFakeModel();
afterAll(() => provider.close());

const tool = (name: string, input: ToolCall['input']): ToolCall => ({ name: `mcp__session__${name}`, input });
/**
 * A request without a turn is left out, because the comparison then gives undefined.
 */
const requestsAbout = (text: string) => provider.requests.filter(({ turn }) => turn?.userText.includes(text));

function startSession(permissionMode: PermissionMode) {
  const session = createTestSession();
  const record = { id: 's', workspaceRootPath: session.root, permissionMode };
  const { agent } = createTestAgent(record, configureSessionTools(session.context));
  // Registered here, so that the agent is also destroyed when a test fails.
  onTestFinished(() => agent.destroy());
  /** Makes the model call all tools in one message. Resolves to their results. */
  const run = async (message: string, tools: ToolCall[]) => {
    // The first reply calls the tools. The second follows their results and ends the turn.
    provider.use({ when: message, reply: [{ tools }, { text: 'Done.' }] });
    const events = await readTurn(agent.chat(message));
    return events.flatMap((event) => (event.type === 'tool_result' ? [event.result] : []));
  };
  return { ...session, agent, run };
}

test('in Explore mode, a node script makes a table of a long text without asking the user', async () => {
  const { run, write, folder } = startSession('safe');
  // The file lies in the folder of the session "s", and the tool's input path below is relative to
  // that folder.
  write('sessions/s/long_responses/all.txt', 'One of many lines\n'.repeat(5000));
  // The text ends with a line break, so without `trim` the split would give 5001 rows and not
  // 5000.
  const script = `const fs = require('fs'); const [input, output] = process.argv.slice(2);
    const rows = fs.readFileSync(input, 'utf8').trim().split('\\n').map((line) => ({ line }));
    fs.writeFileSync(output, JSON.stringify({ rows }));`;
  const input = { language: 'node', script, inputFiles: ['long_responses/all.txt'], outputFile: 'all.json' };
  expect(await run('Make a table', [tool('transform_data', input)])).toEqual([
    expect.stringContaining('Output written'),
  ]);
  expect(JSON.parse(readFileSync(join(folder, 'data/all.json'), 'utf8')).rows).toHaveLength(5000);
});

test('several call_llm calls work with files and a schema', async () => {
  const { run, write } = startSession('safe');
  const names = ['ann', 'bo'];
  for (const name of names) {
    provider.use({ when: `Is it ${name}?`, reply: { tool: { name: 'structured_output', input: { name } } } });
  }
  const outputSchema = { type: 'object', properties: { name: { type: 'string' } } };
  const calls = names.map((name) =>
    tool('call_llm', { prompt: `Is it ${name}?`, attachments: [write(name, `I am ${name}`)], outputSchema }),
  );
  const answers = await run('Read the letters', calls);
  // The answers are sorted because parallel calls may finish in any order. The names are already
  // in alphabetical order.
  expect(answers.toSorted()).toEqual(names.map((name) => expect.stringContaining(`"name": "${name}"`)));
  // Shows that the content of the attached file reached the model, and not just its path.
  expect(JSON.stringify(requestsAbout('Is it bo?')[0]?.body)).toContain('I am bo');
});

test('several call_llm calls run at once, and Stop ends them all', async () => {
  const { run, agent } = startSession('safe');
  provider.use({ when: 'Take your time', reply: { hang: true } });
  const calls = [1, 2, 3].map((number) => tool('call_llm', { prompt: `Take your time, ${number}` }));
  // Not awaited yet, because the hanging replies keep the turn from ending before the abort.
  const turn = run('Ask three', calls);
  const states = () => requestsAbout('Take your time').map(({ state }) => state);
  // Three open requests at the same moment prove that the calls run in parallel. One after the
  // other, only the first would appear.
  await expect.poll(states).toEqual(['open', 'open', 'open']);
  agent.forceAbort();
  await turn;
  await expect.poll(states).toEqual(['client-gone', 'client-gone', 'client-gone']);
});

test('Stop ends a script', async () => {
  const { run, agent, root } = startSession('allow-all');
  // The script is found by this variable in its environment, so it must be set before the script
  // starts.
  vi.stubEnv('TEST_MARK', root);
  onTestFinished(() => void vi.unstubAllEnvs());
  // Other processes may inherit the variable too, so the output file in the command line singles
  // out the script.
  const scripts = () =>
    findProcessesWith(`TEST_MARK=${root}`).filter(({ commandLine }) => /out\.txt/.test(commandLine));
  const input = { language: 'python3', script: 'import time\ntime.sleep(600)', inputFiles: [], outputFile: 'out.txt' };
  const turn = run('Sleep', [tool('transform_data', input)]);
  // Waits until the script runs. Otherwise the empty list after the abort would prove nothing.
  await expect.poll(scripts).not.toEqual([]);
  agent.forceAbort();
  // This wait is shorter than the script's own time limit. So if the script ends, it was ended by the abort.
  await expect.poll(scripts, { timeout: 20_000 }).toEqual([]);
  await turn;
});
