/*
 * Tests the shared adapter through a small subclass that makes its protected methods callable.
 * `start` registers a call, `write` collects its output, and `end` joins both into the result,
 * which takes its tool name and input from the registered call.
 */
import type { AgentEvent } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { BaseEventAdapter, parseReadCommand } from './index.ts';

class CommandAdapter extends BaseEventAdapter {
  start(toolUseId: string, command: string): AgentEvent {
    const read = parseReadCommand(command);
    if (read) return this.createReadToolStart(read, { toolUseId });
    return this.createToolStart({ toolUseId, toolName: 'Bash', input: { command } });
  }

  write(toolUseId: string, output: string): void {
    this.accumulateOutput(toolUseId, output);
  }

  end(toolUseId: string): AgentEvent {
    // The id comes before the tool's name, so a reason for one call wins over a reason for the
    // tool. Using a reason removes it: below, call 1 takes the one for Bash, and call 3 finds
    // none.
    const reason = this.consumeBlockReason(toolUseId, 'Bash');
    const result = reason ?? this.consumeOutput(toolUseId) ?? '';
    return this.createToolResult({ toolUseId, result, isError: reason !== undefined });
  }
}

test('a command that reads a file appears as a "Read" call, from its start to its result', () => {
  const adapter = new CommandAdapter('test');
  const command = 'sed -n 5,10p notes.txt';
  const input = { file_path: 'notes.txt', offset: 5, limit: 6, _command: command };
  expect(adapter.start('1', command)).toEqual({ type: 'tool_start', toolUseId: '1', toolName: 'Read', input });
  adapter.write('1', 'five\n');
  adapter.write('1', 'six\n');
  expect(adapter.end('1')).toMatchObject({ toolName: 'Read', result: 'five\nsix\n', isError: false });
});

test('the reason of a refusal appears once, at the call that was refused', () => {
  const adapter = new CommandAdapter('test');
  for (const id of ['1', '2', '3']) adapter.start(id, 'rm notes.txt');
  adapter.setBlockReason('Bash', 'No command may delete');
  adapter.setBlockReason('2', 'Not this one');
  const results = ['2', '1', '3'].map((id) => adapter.end(id));
  expect(results).toMatchObject([{ result: 'Not this one' }, { result: 'No command may delete' }, { result: '' }]);
});
