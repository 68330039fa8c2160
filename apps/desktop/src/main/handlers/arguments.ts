import type { Workspace } from '@zorva-agent/core';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import * as z from 'zod';
import type { BridgePage } from '../bridge.ts';

// Checks the arguments of a request before its handler runs, because a page can send anything, whatever the types say.

export const text = z.string();
export const texts = z.array(text);
export const flag = z.boolean();

/**
 * The schemas for the fields of a record. Zod removes fields without a schema, so a forgotten field would be lost.
 * Write `satisfies FieldsOf<…>` after the schemas, so that the type checker reports a forgotten field.
 */
export type FieldsOf<Value> = Record<keyof Value, z.ZodType>;

type Given<Schemas extends z.ZodType[]> = { [At in keyof Schemas]: z.input<Schemas[At]> };
type Checked<Schemas extends z.ZodType[]> = { [At in keyof Schemas]: z.output<Schemas[At]> };

/**
 * Creates a handler that runs only if every argument matches its schema. The type checker reports schemas that do not
 * fit the arguments of the channel.
 */
export function taking<Schemas extends z.ZodType[], Answer>(
  schemas: [...Schemas],
  handler: (page: BridgePage, ...args: NoInfer<Checked<Schemas>>) => Answer,
): (page: BridgePage, ...args: Given<Schemas>) => Answer {
  return (page, ...args) =>
    handler(page, ...(schemas.map((schema, at) => check(schema, args[at])) as Checked<Schemas>));
}

/**
 * Returns the value if it matches the schema, and throws otherwise. The error says which field is wrong, but does not
 * quote the value, because it may be a secret.
 */
export function check<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { success, data, error } = schema.safeParse(value);
  if (success) return data;
  const [{ message = '', path = [] } = {}] = error.issues;
  throw new Error(path.length > 0 ? `${message} (at ${path.join('.')})` : message);
}

/** Finds a workspace by its id or its name. Throws an error with the text `failure` if there is none. */
export function getWorkspaceOrThrow(workspaceId: string, failure = `Workspace not found: ${workspaceId}`): Workspace {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) throw new Error(failure);
  return workspace;
}
