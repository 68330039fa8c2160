import type { FolderSourceConfig } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import type * as z from 'zod';
import { ApiSignInSchema, LoadedSourceConfigSchema } from './schema.ts';

type Fields = Record<string, unknown>;

/**
 * Converts a hand-written configuration into a usable source. Returns null if the connection data is missing. Any other
 * invalid field is left out or gets a default, so that the source stays usable.
 */
export function toSourceConfig(written: unknown, folderName: string): FolderSourceConfig | null {
  if (!isRecord(written)) return null;
  const { mcp, api } = written;
  const config = {
    id: folderName,
    name: folderName,
    // The slug is always the folder's name. With another slug, saving the source or looking up its credential would
    // affect a different source.
    slug: folderName,
    enabled: false,
    provider: 'custom',
    ...withoutFaults(LoadedSourceConfigSchema, {
      ...written,
      slug: folderName,
      ...(isRecord(mcp) && { mcp: { ...(mcp.transport !== 'stdio' && { authType: 'none' }), ...withoutNulls(mcp) } }),
      ...(isRecord(api) && { api: { authType: 'none', ...withoutFaults(ApiSignInSchema, withoutNulls(api)) } }),
    }),
  };
  return isSourceConfig(config) ? config : null;
}

function isSourceConfig(value: unknown): value is FolderSourceConfig {
  return LoadedSourceConfigSchema.safeParse(value).success;
}

function withoutNulls(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}

function withoutFaults(schema: z.ZodType, fields: Fields): Fields {
  const faults = new Set(schema.safeParse(fields).error?.issues.map(({ path }) => path[0]));
  return Object.fromEntries(Object.entries(fields).filter(([name]) => !faults.has(name)));
}
