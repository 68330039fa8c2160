import type * as z from 'zod';

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

/** For a field whose fault must not cost the record: it counts as absent. */
export const optional = <Value>(schema: z.ZodType<Value>) => schema.optional().catch(undefined);
