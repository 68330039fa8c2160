import { isRecord } from '@zorva-agent/core/utils';
import { fieldsIn, isToolUse, textIn, type Fields } from './fields.ts';
import type { ToolMetadata } from './tool-metadata.ts';

// The model describes each of its tool calls for the user in two additional fields of the input. The agent runtime must
// not receive them, because its tools refuse unknown fields.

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
 * Adds the labels to the input schemas of the tools in a request. Without `isRich`, only tools of MCP servers get
 * labels. The labels are the first fields of a schema, so that the model writes them first. Their description never
 * changes, so that the provider's prompt cache stays valid.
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

/** Adds the labels to the earlier tool calls in the conversation, because the model imitates its own earlier calls. */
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

/** Stores the labels of a tool call before the runtime receives the call. Must not throw. */
export type KeepLabels = (toolUseId: string, metadata: ToolMetadata) => Promise<void>;

/** Stores the labels and returns the input without them. */
export async function takeLabels(toolUseId: string, input: Fields, keep: KeepLabels): Promise<Fields> {
  if (!isLabelled(input)) return input;
  const intent = textIn(input._intent);
  const displayName = textIn(input._displayName);
  if (intent || displayName) await keep(toolUseId, { intent, displayName, timestamp: Date.now() });
  return stripToolMetadata(input);
}

/** Returns the input without its labels, or the same object if it has none. */
export function stripToolMetadata(input: Fields): Fields {
  if (!isLabelled(input)) return input;
  const { _intent, _displayName, ...ownInput } = input;
  return ownInput;
}

function isLabelled(input: Fields): boolean {
  return '_intent' in input || '_displayName' in input;
}
