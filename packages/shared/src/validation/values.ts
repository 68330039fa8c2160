import { PERMISSION_MODE_ORDER, THINKING_LEVEL_ORDER } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import * as z from 'zod';

export const permissionMode = z.enum(PERMISSION_MODE_ORDER);

export const thinkingLevel = z.enum(THINKING_LEVEL_ORDER, {
  error: ({ input }) => `Invalid thinking level: ${String(input)}. Valid values: 'off', 'think', 'max'`,
});

// Values that people write by hand in another form, although they can only mean one thing.

/** A text. Accepts a number or a boolean, as in `"PORT": 3000`. */
export const writtenText = z.preprocess(
  (value) => (typeof value === 'number' || typeof value === 'boolean' ? String(value) : value),
  z.string(),
);

export const writtenFlag = z.preprocess((value) => ({ true: true, false: false })[String(value)] ?? value, z.boolean());

/** One of the words. Also accepts it in capital letters, as in "Bearer". */
export const writtenWord = <Word extends string>(words: readonly Word[]) =>
  z.preprocess((value) => words.find((word) => word === String(value).trim().toLowerCase()) ?? value, z.enum(words));

/** Texts by name. A name with null counts as missing. */
export const writtenTexts = z.preprocess(
  (value) => (isRecord(value) ? Object.fromEntries(Object.entries(value).filter((entry) => entry[1] !== null)) : value),
  z.record(z.string(), writtenText),
);

// Three ways to read values of hand-written files. All of them treat null as a missing value.

/** For a field whose errors are reported. Null counts as missing. */
export const ifGiven = <Value>(schema: z.ZodType<Value>) =>
  z.preprocess((value) => value ?? undefined, schema.optional());

/** For an unimportant field. An invalid value counts as missing, so that the rest of the record stays usable. */
export const optional = <Value>(schema: z.ZodType<Value>) => schema.optional().catch(undefined);

/** For a list. Leaves out invalid entries. `withLeftOut` adds these again before the file is written. */
export const listOf = <Entry>(schema: z.ZodType<Entry>) =>
  z.array(z.unknown()).transform((written) => {
    const others: unknown[] = [];
    const usable = written.flatMap((entry) => {
      const { success, data } = schema.safeParse(entry);
      if (!success) others.push(entry);
      return success ? [data] : [];
    });
    leftOut.set(usable, others);
    return usable;
  });

const leftOut = new WeakMap<object, unknown[]>();
const standIns = new WeakSet<object>();

/** Marks built-in content that is used because the user's file is damaged. Returns the content. */
export function standIn<Content extends object>(content: Content): Content {
  standIns.add(content);
  return content;
}

/** Whether the content of a file lacks something that the user has written there. */
export function isIncomplete(content: unknown): boolean {
  if (typeof content !== 'object' || content === null) return false;
  return standIns.has(content) || Boolean(leftOut.get(content)?.length) || Object.values(content).some(isIncomplete);
}

/**
 * Returns a copy for writing to the file. The copy also contains the invalid entries that `listOf` has left out, at the
 * end of their lists. This works only if the code has changed the loaded list itself, not if it has replaced the list.
 */
export function withLeftOut(value: unknown): unknown {
  if (Array.isArray(value)) return [...value.map(withLeftOut), ...(leftOut.get(value) ?? [])];
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, withLeftOut(field)]));
}
