import type { Workspace } from '@zorva-agent/core';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import * as z from 'zod';
import type { BridgePage } from '../bridge.ts';

// The types of what a page sends are only a promise. It is checked here, once.

export const text = z.string();
export const texts = z.array(text);
export const flag = z.boolean();

type Checked<Schemas extends z.ZodType[]> = { [At in keyof Schemas]: z.output<Schemas[At]> };

/** A handler that runs only when each argument fits its schema. */
export function taking<Schemas extends z.ZodType[], Answer>(
  schemas: [...Schemas],
  handler: (page: BridgePage, ...args: NoInfer<Checked<Schemas>>) => Answer,
): (page: BridgePage, ...args: unknown[]) => Answer {
  return (page, ...args) =>
    handler(page, ...(schemas.map((schema, at) => check(schema, args[at])) as Checked<Schemas>));
}

/** The failure says where the value is wrong, and does not quote it: it may be a key. */
export function check<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { success, data, error } = schema.safeParse(value);
  if (success) return data;
  const [{ message = '', path = [] } = {}] = error.issues;
  throw new Error(path.length > 0 ? `${message} (at ${path.join('.')})` : message);
}

/** By its id or its name. */
export function getWorkspaceOrThrow(workspaceId: string, failure = `Workspace not found: ${workspaceId}`): Workspace {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) throw new Error(failure);
  return workspace;
}
