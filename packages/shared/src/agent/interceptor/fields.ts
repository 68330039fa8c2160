import { isRecord } from '@zorva-agent/core/utils';

export type Fields = Record<string, unknown>;

/** Returns the objects in a list, or an empty list if the value is no array. */
export function fieldsIn(list: unknown): Fields[] {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/** Returns the value if it is a non-empty string. */
export function textIn(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}

/** Checks for a tool call in a message of the model. */
export function isToolUse(block: unknown): block is Fields & { id: string } {
  return isRecord(block) && block.type === 'tool_use' && typeof block.id === 'string';
}

/** Returns undefined if the text is not a JSON object. */
export function parseFields(json: string): Fields | undefined {
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
