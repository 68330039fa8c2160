/** A part of a request body. It may have any form, so the functions below check every value. */
export type Fields = Record<string, unknown>;

export function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function fieldsIn(list: unknown): Fields[] {
  return Array.isArray(list) ? list.filter(isFields) : [];
}

export function stringOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/**
 * The text of a message or a tool result. The content is a string, or a list of parts of which only some have a text.
 */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return fieldsIn(content)
    .flatMap((part) => (typeof part.text === 'string' ? [part.text] : []))
    .join('\n');
}
