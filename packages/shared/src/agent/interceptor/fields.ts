import { isRecord } from '@zorva-agent/core/utils';

/** A JSON object. */
export type Fields = Record<string, unknown>;

/** The objects of a list; none when it is no list. */
export function fieldsIn(list: unknown): Fields[] {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/** The text that a field holds, if it holds one. */
export function textIn(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}

/** A call in a message of the model. */
export function isToolUse(block: unknown): block is Fields & { id: string } {
  return isRecord(block) && block.type === 'tool_use' && typeof block.id === 'string';
}

/** Absent when the text is no JSON object. */
export function parseFields(json: string): Fields | undefined {
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
