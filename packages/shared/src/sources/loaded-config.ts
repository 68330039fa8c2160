import { SOURCE_TYPES, type FolderSourceConfig, type SourceType } from '@zorva-agent/core';
import { isRecord } from '@zorva-agent/core/utils';
import type * as z from 'zod';
import { ApiSignInSchema, LoadedSourceConfigSchema, SourceTypeSchema } from './schema.ts';

type Fields = Record<string, unknown>;

/** A source whose configuration does not say what to connect to. */
export interface UnusableSource {
  name: string;
  type: SourceType;
  /** Names the values that the user has to correct. */
  reason: string;
}

/**
 * Converts a hand-written configuration into a usable source. The source is unusable if its connection data is missing
 * or invalid. Any other invalid field is left out or gets a default.
 */
export function toSourceConfig(content: unknown, folderName: string): FolderSourceConfig | UnusableSource {
  const written = isRecord(content) ? content : {};
  const { mcp, api } = written;
  const blocks = SOURCE_TYPES.filter((type) => isRecord(written[type]));
  const fields = {
    ...written,
    slug: folderName,
    ...(isRecord(mcp) && { mcp: { ...(mcp.transport !== 'stdio' && { authType: 'none' }), ...withoutNulls(mcp) } }),
    ...(isRecord(api) && { api: { authType: 'none', ...withoutFaults(ApiSignInSchema, withoutNulls(api)) } }),
  };
  const config = LoadedSourceConfigSchema.safeParse({
    id: folderName,
    name: folderName,
    // The slug is always the folder's name. With another slug, saving the source or looking up its credential would
    // affect a different source.
    slug: folderName,
    enabled: false,
    provider: 'custom',
    ...(blocks.length === 1 && { type: blocks[0] }),
    ...withoutFaults(LoadedSourceConfigSchema, fields),
  });
  if (isSourceConfig(config)) return config.data;
  const type = SourceTypeSchema.safeParse(written.type).data ?? blocks[0] ?? 'mcp';
  const name = typeof written.name === 'string' && written.name ? written.name : folderName;
  const issues = LoadedSourceConfigSchema.safeParse(fields).error?.issues ?? [];
  const reasons = issues.filter(({ path }) => path[0] === type).map(explainIssue);
  return { name, type, reason: reasons.join('\n') || `「${type}」に接続先がありません。` };
}

/** The schema accepts exactly the configurations of this type, but cannot express the type. */
function isSourceConfig(result: z.ZodSafeParseResult<unknown>): result is z.ZodSafeParseSuccess<FolderSourceConfig> {
  return result.success;
}

/** Names the value only by its place, because the value itself may be a key. */
function explainIssue(issue: z.core.$ZodIssue): string {
  const place = `「${issue.path.join('.')}」`;
  switch (issue.code) {
    case 'invalid_format':
      return `${place}には、http:// または https:// で始まるアドレスを入力してください。`;
    case 'invalid_value':
      return `${place}には、${issue.values.join('、')} のどれかを入力してください。`;
    case 'custom':
      return `${place}に接続先がありません。`;
    default:
      return `${place}の値を読み取れません。`;
  }
}

function withoutNulls(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}

function withoutFaults(schema: z.ZodType, fields: Fields): Fields {
  const faults = new Set(schema.safeParse(fields).error?.issues.map(({ path }) => path[0]));
  return Object.fromEntries(Object.entries(fields).filter(([name]) => !faults.has(name)));
}
