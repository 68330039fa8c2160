import type { Workspace } from '@zorva-agent/core';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import * as z from 'zod';
import type { BridgePage } from '../bridge.ts';

// A page can send anything, whatever the types say. So each argument is checked here, before a handler gets it.

export const text = z.string();
export const texts = z.array(text);
export const flag = z.boolean();

/**
 * The schemas of a record's fields. A schema drops every field that it does not name. With `satisfies FieldsOf<…>`, the
 * code does not compile if one is missing.
 */
export type FieldsOf<Value> = Record<keyof Value, z.ZodType>;

type Given<Schemas extends z.ZodType[]> = { [At in keyof Schemas]: z.input<Schemas[At]> };
type Checked<Schemas extends z.ZodType[]> = { [At in keyof Schemas]: z.output<Schemas[At]> };

/**
 * A handler that runs only when each argument fits its schema. It has the type of what the schemas accept, so that it does
 * not compile for a channel that carries something else.
 */
export function taking<Schemas extends z.ZodType[], Answer>(
  schemas: [...Schemas],
  handler: (page: BridgePage, ...args: NoInfer<Checked<Schemas>>) => Answer,
): (page: BridgePage, ...args: Given<Schemas>) => Answer {
  return (page, ...args) =>
    handler(page, ...(schemas.map((schema, at) => check(schema, args[at])) as Checked<Schemas>));
}

/** The failure says where the value is wrong. It does not quote the value, which can be a key. */
export function check<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { success, data, error } = schema.safeParse(value);
  if (success) return data;
  const [{ message = '', path = [] } = {}] = error.issues;
  throw new Error(path.length > 0 ? `${message} (at ${path.join('.')})` : message);
}

/** Finds a workspace by its id or its name. */
export function getWorkspaceOrThrow(workspaceId: string, failure = `Workspace not found: ${workspaceId}`): Workspace {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) throw new Error(failure);
  return workspace;
}
