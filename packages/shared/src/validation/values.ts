import { PERMISSION_MODE_ORDER, THINKING_LEVEL_ORDER } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import * as z from 'zod';

export const permissionMode = z.enum(PERMISSION_MODE_ORDER);

export const thinkingLevel = z.enum(THINKING_LEVEL_ORDER, {
  error: ({ input }) => `Invalid thinking level: ${String(input)}. Valid values: 'off', 'think', 'max'`,
});

// People write our files by hand. Here are three ways to read what they wrote. None returns null.

/** For a field whose faults are reported. Null counts as absent. */
export const ifGiven = <Value>(schema: z.ZodType<Value>) =>
  z.preprocess((value) => value ?? undefined, schema.optional());

/** For an unimportant field. A faulty value counts as absent, and the record stays usable. */
export const optional = <Value>(schema: z.ZodType<Value>) => schema.optional().catch(undefined);

/** For a list whose faulty entries are left out. `withLeftOut` puts them back before the file is written. */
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

/**
 * For writing back what was read: a copy in which each list that `listOf` has made ends with the entries that it had
 * left out. A list that was replaced, not changed, does not.
 */
export function withLeftOut(value: unknown): unknown {
  if (Array.isArray(value)) return [...value.map(withLeftOut), ...(leftOut.get(value) ?? [])];
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, withLeftOut(field)]));
}
