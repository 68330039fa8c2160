import type { ApiSourceConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { safeJsonParse } from '../utils/index.ts';

/** An API's credential: a key or token, a user name with a password, or the value of each header. */
export type ApiCredential = string | BasicCredential | Record<string, string>;

export interface BasicCredential {
  username: string;
  password: string;
}

const basicCredentialSchema = z.object({ username: z.string().min(1), password: z.string() });

/** Converts the stored text into the credential that this API needs. */
export function toApiCredential(stored: string, { authType, headerNames }: Partial<ApiSourceConfig>): ApiCredential {
  if (headerNames?.length) {
    const headers = parseAs(z.record(z.string(), z.string()), stored);
    if (headers && headerNames.every((name) => Object.hasOwn(headers, name))) return headers;
  }
  return (authType === 'basic' && parseAs(basicCredentialSchema, stored)) || stored;
}

export function isMultiHeaderCredential(credential: ApiCredential): credential is Record<string, string> {
  return typeof credential === 'object' && !('username' in credential && 'password' in credential);
}

function parseAs<Value>(schema: z.ZodType<Value>, text: string): Value | undefined {
  try {
    return schema.safeParse(safeJsonParse(text)).data;
  } catch {
    return undefined; // The text is a plain key, not JSON.
  }
}
