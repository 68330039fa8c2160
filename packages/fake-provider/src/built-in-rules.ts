import { isFields } from './request-body.ts';
import type { Rule, Step, ToolCall } from './rules.ts';

/**
 * Commands that a person types into the chat box, each on a line of its own:
 *   !say <text>            !slow <text>            !think <text>
 *   !tool <name> <json>    !status <code>          !cut           !hang
 * For example, `!tool Read {"file_path": "/a.txt"}` makes the model call the tool "Read" with this input. Some tools of
 * Codex are in a namespace, and are written as <namespace>/<name>. Others take plain text, which is written as
 * {"custom": "<text>"}.
 */
export const builtInRules: Rule[] = [
  { when: /^!say (.+)$/m, reply: (_, match) => ({ text: match?.[1] }) },
  { when: /^!slow (.+)$/m, reply: (_, match) => ({ text: match?.[1], pieces: 20, delayMs: 250 }) },
  { when: /^!think (.+)$/m, reply: (_, match) => ({ thinking: match?.[1], text: 'Thought about it.' }) },
  {
    when: /^!tool (\S+)(.*)$/m,
    reply: (turn, match) => useTool(match?.[1] ?? '', match?.[2]?.trim() || '{}', turn.toolResults),
  },
  { when: /^!status (\d{3})$/m, reply: (_, match) => ({ status: Number(match?.[1]) }) },
  { when: /^!cut$/m, reply: { text: 'This answer breaks off in the middle.', cutAfter: 1 } },
  { when: /^!hang$/m, reply: { hang: true } },
];

function useTool(path: string, json: string, toolResults: string[]): Step | Step[] {
  const input = parseInput(json);
  if (!input) return { text: `The input of a tool is a JSON object, and this is none: ${json}` };
  return [{ tool: toolCall(path, input) }, { text: `The tool said: ${toolResults.join(' | ')}` }];
}

function parseInput(json: string): Record<string, unknown> | undefined {
  try {
    const input: unknown = JSON.parse(json);
    return isFields(input) ? input : undefined;
  } catch {
    return undefined; // The text is not valid JSON. `useTool` says so in its answer.
  }
}

function toolCall(path: string, input: Record<string, unknown>): ToolCall {
  const [name = '', namespace] = path.split('/').reverse();
  return typeof input.custom === 'string' ? { name, namespace, custom: input.custom } : { name, namespace, input };
}
