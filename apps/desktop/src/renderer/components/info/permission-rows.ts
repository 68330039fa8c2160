/*
 * Turns a permissions file into flat rows for a table. Each list in the file determines the access
 * and type of its entries, and extractPatternInfo brings the different forms of an entry into one
 * shape.
 */
import type { ApiEndpointRule, PermissionPattern, PermissionsConfigFile } from '@zorva-agent/core';

export type PermissionAccess = 'allowed' | 'blocked';
export type PermissionType = 'tool' | 'bash' | 'api' | 'mcp';

export interface PermissionRow {
  access: PermissionAccess;
  type: PermissionType;
  /**
   * Text for display, which can differ from the entry in the file.
   */
  pattern: string;
  comment?: string | null;
}

export type PermissionList = Exclude<keyof PermissionsConfigFile, 'version'>;

const LIST_TYPES: Record<PermissionList, PermissionType> = {
  blockedTools: 'tool',
  allowedBashPatterns: 'bash',
  allowedMcpPatterns: 'mcp',
  allowedApiEndpoints: 'api',
  allowedWritePaths: 'tool',
};

/**
 * Unlike LIST_TYPES, this array is not checked for completeness. A list missing here would compile
 * but not be shown by default.
 */
const ALL_LISTS: PermissionList[] = [
  'blockedTools',
  'allowedBashPatterns',
  'allowedMcpPatterns',
  'allowedApiEndpoints',
  'allowedWritePaths',
];

interface RowOptions {
  /** The lists to show, in this order. */
  lists?: PermissionList[];
  /** Comments for the entries that have none of their own. */
  comments?: Partial<Record<PermissionList, string>>;
}

export function buildPermissionRows(
  file: PermissionsConfigFile | null | undefined,
  { lists = ALL_LISTS, comments }: RowOptions = {},
): PermissionRow[] {
  // A missing file or list gives no rows. An endpoint with method GET and path /users becomes an
  // allowed 'api' row with the pattern "GET /users".
  return lists.flatMap((list) =>
    (file?.[list] ?? []).map((entry): PermissionRow => {
      const { pattern, comment } = extractPatternInfo(entry);
      return {
        access: list === 'blockedTools' ? 'blocked' : 'allowed',
        type: LIST_TYPES[list],
        pattern: list === 'allowedWritePaths' ? `Write to: ${pattern}` : pattern,
        comment: comment || comments?.[list] || null,
      };
    }),
  );
}

function extractPatternInfo(entry: PermissionPattern | ApiEndpointRule): { pattern: string; comment?: string } {
  // Strings must be handled first, because `in` throws on a string.
  if (typeof entry === 'string') return { pattern: entry };
  return 'method' in entry ? { pattern: `${entry.method} ${entry.path}`, comment: entry.comment } : entry;
}
