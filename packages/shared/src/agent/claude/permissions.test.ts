/*
 * Lets the fake model ask for tool calls and checks which of them really run, by the results that
 * the model gets and by the files that appear on the disk. Most tests go through a complete agent
 * with `call`, which plays one turn and returns the results in the order of the calls. The last
 * ones start the runtime directly with a damaged gate, to show that a call is refused when no
 * judgement is made.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { HookInput } from '@anthropic-ai/claude-agent-sdk';
import type { ToolCall } from '@zorva-agent/fake-provider';
import { afterAll, describe, expect, test } from 'vitest';
import { ensureDefaultPermissions } from '../../permissions/index.ts';
import { writeFile } from '../../utils/test-folders.ts';
import { findRuntimeAccess, startClaudeRun } from './claude-run.ts';
import { createTestAgent, prepareFakeModel, readTurn, type TestAgent } from './test-agent.ts';
import { createToolGate } from './tool-gate.ts';
import { buildSDKUserMessage } from './user-message.ts';

const provider = await prepareFakeModel();
ensureDefaultPermissions();
afterAll(() => provider.close());

/** Runs one turn in which the model makes these calls one after the other. Returns the result of each call. */
async function call({ agent, session }: TestAgent, calls: ToolCall[]): Promise<string[]> {
  // The session's id makes the message and the ids of the calls unique, so the rule of one test
  // does not answer another.
  const message = `Calls of ${session.id}`;
  const ids = calls.map((_, index) => `${session.id}-${index}`);
  // Each entry answers one request of the turn. Two calls need three entries, because the text at
  // the end lets the turn finish.
  provider.use({
    when: message,
    reply: [...calls.map((tool, index) => ({ tool: { ...tool, id: ids[index] } })), { text: 'Done' }],
  });
  const events = await readTurn(agent.chat(message));
  // A call without a result gives an empty string, so the positions still match those of `calls`.
  return ids.map((id) => {
    const result = events.find((event) => event.type === 'tool_result' && event.toolUseId === id);
    return result?.type === 'tool_result' ? result.result : '';
  });
}

type ToolGate = ReturnType<typeof createToolGate>;

const bash = (command: string): ToolCall => ({ name: 'Bash', input: { command } });
const write = (file_path: string, content: string): ToolCall => ({ name: 'Write', input: { file_path, content } });

describe('the permission mode is applied to every call', () => {
  test('Ask to Edit: runs the changes that the user allows, with their adjusted input', async () => {
    const test = createTestAgent({ permissionMode: 'ask' });
    const asked: unknown[] = [];
    // Allows the writing of files and denies commands. The turn waits for this answer.
    test.agent.onPermissionRequest = ({ requestId, type, command }) => {
      asked.push([type, command]);
      test.agent.respondToPermission(requestId, type === 'file_write', true);
    };
    const results = await call(test, [write('~/one', '1'), write('~/two', '2'), bash('touch made')]);
    const [one, two] = ['one', 'two'].map((name) => join(homedir(), name));
    // There is no question about `~/two`, because the answer to the first write also covers later
    // ones. The path in the question already has the home folder in place of `~`.
    expect(asked).toEqual([
      ['file_write', one],
      ['bash', 'touch made'],
    ]);
    expect(results.at(-1)).toBe('User denied permission');
    expect(existsSync(`${test.folder}/made`)).toBe(false);
    expect(readFileSync(`${one}`, 'utf8') + readFileSync(`${two}`, 'utf8')).toBe('12');
  });

  test('Explore: a search finds everything except the keys of the project', async () => {
    const test = createTestAgent({ permissionMode: 'safe' });
    for (const name of ['.env', '.env.example', 'a.ts']) writeFile(join(test.folder, name), `API_KEY of ${name}`);
    const search: ToolCall = { name: 'Grep', input: { pattern: 'API_KEY', output_mode: 'content' } };
    const [found, read] = await call(test, [search, bash('cat .env')]);
    // Sorted, because the order of the matches is not fixed. All three files contain the pattern,
    // but `.env` must be absent.
    expect(found?.split('\n').toSorted()).toEqual(['.env.example:1:API_KEY of .env.example', 'a.ts:1:API_KEY of a.ts']);
    expect(read).toContain('Ask mode can read it');
  });

  test('Execute: runs everything except a change that makes a configuration file invalid', async () => {
    const seen: string[] = [];
    const hook = async (input: HookInput) => {
      if (input.hook_event_name === 'PostToolUse') seen.push(input.tool_name);
      return {};
    };
    // Adds a hook next to those of the permission check, so the test also notices if one set
    // replaces the other.
    const hookSystem = { buildSdkHooks: () => ({ PostToolUse: [{ hooks: [hook] }] }) };
    const test = createTestAgent({}, { hookSystem });
    const rules = `${test.session.workspaceRootPath}/permissions.json`;
    const results = await call(test, [write(rules, '{'), bash(`touch ${homedir()}/anywhere`)]);
    expect(results[0]).toContain('Cannot write invalid config');
    expect(existsSync(rules)).toBe(false);
    expect(existsSync(`${homedir()}/anywhere`)).toBe(true);
    // The refused write never ran, so the hook that follows a finished call has seen only the
    // command.
    expect(seen).toEqual(['Bash']);
  });

  test('calls of a sub-agent in the background are judged too', async () => {
    const { agent, folder } = createTestAgent();
    const input = { description: 'Make it', prompt: 'Do the work', run_in_background: true };
    // One rule for each speaker: the main conversation, the sub-agent, whose request carries the
    // `prompt` from above, and the notice that the background work has ended.
    provider.use(
      { when: 'Delegate', reply: [{ tool: { name: 'Agent', input } }, { text: 'Wait' }] },
      { when: 'Do the work', reply: [{ tool: bash(`touch ${folder}/made`) }, { text: 'Made' }] },
      { when: 'task-notification', reply: { text: 'It is made' } },
    );
    const events = await readTurn(agent.chat('Delegate'));
    // This text answers the notice, so the turn must stay open after "Wait" until the sub-agent is
    // done.
    expect(events).toContainEqual(expect.objectContaining({ type: 'text_complete', text: 'It is made' }));
    expect(existsSync(`${folder}/made`)).toBe(true);
  });

  // In the first row the gate is whole, but its rules cannot be loaded. In the second row its
  // hooks are removed, and the rest of the gate must refuse the call by itself.
  test.each([
    ['the judge fails', (gate: ToolGate) => gate, 'Bash cannot be judged, and does not run: no rules'],
    ['nobody asks the judge', (gate: ToolGate) => ({ ...gate, hooks: {} }), 'Bash was not judged, and does not run.'],
  ])('no call runs when %s', async (reason, damage, answer) => {
    provider.use({ when: reason, reply: [{ tool: bash('touch made') }, { text: 'Done' }] });
    const { folder } = createTestAgent();
    const run = await startClaudeRun({
      access: await findRuntimeAccess({ connectionSlug: 'fake' }),
      options: { cwd: folder, ...damage(createToolGate(() => Promise.reject(new Error('no rules')))) },
    });
    run.send(buildSDKUserMessage([], reason));
    // Leaves at the result, because the run's input is never closed and the stream could stay
    // open.
    for await (const { type } of run.messages) if (type === 'result') break;
    // Rounds count from 0, so round 1 is the request that brings the result of the call back to
    // the model.
    const { turn } = await provider.waitFor(({ turn }) => turn?.userText === reason && turn.round === 1);
    expect(turn?.toolResults).toEqual([answer]);
    expect(existsSync(`${folder}/made`)).toBe(false);
  });
});
