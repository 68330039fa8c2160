/*
 * Sends a shell command through the gates of Codex, Copilot and Claude while the platform claims
 * to be Windows, and checks the tool name under which the command reaches the judge. The judges
 * record each call in `judged` and allow it, so a test can compare what was judged with what went
 * in or came out. The platform is restored and the record emptied after each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createToolGate } from './claude/tool-gate.ts';
import { CodexGate } from './codex/codex-gate.ts';
import { createGate } from './copilot/copilot-gate.ts';
import { toToolCall, type ToolCall } from './gate/tool-call.ts';

// These tests check which shell runs a command on Windows. The runtimes' own tests see only the shell of this system.

const system = process.platform;
// The imported modules are already loaded when this runs, so the change reaches only code that
// reads the platform when a gate is made or called.
beforeEach(() => void Object.defineProperty(process, 'platform', { value: 'win32' }));
afterEach(() => void Object.defineProperty(process, 'platform', { value: system }));

const input = { command: 'Get-Content f', shell: 'the model may write anything here' };
const judged: ToolCall[] = [];
const judge = (call: ToolCall) => {
  judged.push(call);
  return Promise.resolve({ kind: 'allow', wasAsked: false } as const);
};
// Empties the array in place, because the judges keep adding to this same one.
afterEach(() => void judged.splice(0));

test('Codex runs PowerShell', async () => {
  const gate = new CodexGate({
    cwd: '/',
    judge,
    listMcpTools: () => Promise.resolve([]),
    onCall: () => {},
    onRefusal: () => {},
  });
  await gate.answerHook({ session_id: 's', tool_use_id: 'c', tool_name: 'Bash', tool_input: input });
  // The hook reported the tool as `Bash`, but the judge must get the shell that will run the
  // command. The text in `shell` has no influence on the name.
  expect(judged).toEqual([{ name: 'PowerShell', input }]);
  // `findCall` returns the name that the pages show, which is "Bash" for all shells.
  expect(gate.findCall('s', 'c')?.name).toBe('Bash');
});

test('Copilot names the shell', async () => {
  const { config } = createGate({ judge, shorten: () => Promise.resolve(null) }, () => undefined);
  // Here the name follows the tool that was called, so both shells can occur on Windows.
  for (const toolName of ['powershell', 'bash']) {
    const call = { sessionId: 's', timestamp: new Date(), workingDirectory: '/', toolName, toolArgs: input };
    await config.hooks.onPreToolUse?.(call, { sessionId: 's' });
  }
  expect(judged.map(({ name }) => name)).toEqual(['PowerShell', 'Bash']);
});

test('Claude runs bash with paths that bash can read, and exactly the command that was judged', async () => {
  const judgeInput = (_: string, name: string, toolInput: unknown) => {
    judged.push(toToolCall(name, toolInput));
    return Promise.resolve({ kind: 'ready' } as const);
  };
  const [matcher] = createToolGate(judgeInput).hooks?.PreToolUse ?? [];
  const event = { session_id: 's', transcript_path: '', cwd: '/', tool_use_id: 'c', tool_name: 'Bash' };
  // `String.raw` keeps the backslashes of the path. The timeout shows that other fields survive
  // the rewriting.
  const tool_input = { command: String.raw`ls C:\Users\me`, timeout: 5 };
  const answer = await matcher?.hooks[0]?.({ ...event, hook_event_name: 'PreToolUse', tool_input }, 'c', {
    signal: new AbortController().signal,
  });
  const updatedInput = { command: 'ls C:/Users/me', timeout: 5 };
  expect(answer).toMatchObject({ hookSpecificOutput: { permissionDecision: 'allow', updatedInput } });
  // The judge must see the command with its slashes already turned. If the rewriting came after
  // the judgement, a command would run that nobody had judged.
  expect(judged).toEqual([{ name: 'Bash', input: updatedInput }]);
});
