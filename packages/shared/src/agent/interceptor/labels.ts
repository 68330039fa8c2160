import { isRecord } from '@zorva-agent/core/utils';
import { fieldsIn, isToolUse, textIn, type Fields } from './fields.ts';
import type { ToolMetadata } from './tool-metadata.ts';

// The model labels each of its tool calls for the user, in two fields of the tool's input. The agent runtime never sees
// them: its tools refuse fields that they do not know.

const labelSchemas = {
  _displayName: {
    type: 'string',
    description:
      'REQUIRED: Human-friendly name for this action (2-4 words, e.g., "List Folders", "Search Documents", "Create Task")',
  },
  _intent: {
    type: 'string',
    description: 'REQUIRED: Describe what you are trying to accomplish with this tool call (1-2 sentences)',
  },
};

/**
 * Asks for the labels in the schemas of the tools that a request offers; without `isRich` only in those of MCP servers.
 * They come first, so that the model writes them first, and always alike, for the provider's prompt cache.
 */
export function addMetadataToAllTools(request: Fields, isRich: boolean): void {
  for (const { name, input_schema: schema } of fieldsIn(request.tools)) {
    if (!isRich && !(typeof name === 'string' && name.startsWith('mcp__'))) continue;
    if (!isRecord(schema) || !isRecord(schema.properties)) continue;
    schema.properties = { ...labelSchemas, ...schema.properties };
    const required: unknown[] = Array.isArray(schema.required) ? schema.required : [];
    schema.required = [...new Set([...Object.keys(labelSchemas), ...required])];
  }
}

/** Puts the labels back into the calls of the conversation so far: the model goes on as it sees that it began. */
export function injectMetadataIntoHistory(request: Fields, labels: Map<string, ToolMetadata>): void {
  const answers = fieldsIn(request.messages).filter(({ role }) => role === 'assistant');
  for (const block of answers.flatMap(({ content }) => fieldsIn(content)).filter(isToolUse)) {
    if (!isRecord(block.input) || isLabelled(block.input)) continue;
    const { displayName, intent } = labels.get(block.id) ?? {};
    block.input = {
      ...(displayName && { _displayName: displayName }),
      ...(intent && { _intent: intent }),
      ...block.input,
    };
  }
}

/** Gets what the model wrote on a call, before the runtime hears of the call. Must not fail. */
export type KeepLabels = (toolUseId: string, metadata: ToolMetadata) => Promise<void>;

/** Keeps the labels, and returns the input as the tool knows it. */
export async function takeLabels(toolUseId: string, input: Fields, keep: KeepLabels): Promise<Fields> {
  if (!isLabelled(input)) return input;
  const intent = textIn(input._intent);
  const displayName = textIn(input._displayName);
  if (intent || displayName) await keep(toolUseId, { intent, displayName, timestamp: Date.now() });
  return stripToolMetadata(input);
}

/** The input as the tool knows it: the very object when it has no labels. */
export function stripToolMetadata(input: Fields): Fields {
  if (!isLabelled(input)) return input;
  const { _intent, _displayName, ...ownInput } = input;
  return ownInput;
}

function isLabelled(input: Fields): boolean {
  return '_intent' in input || '_displayName' in input;
}
