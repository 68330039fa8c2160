import { isApiEndpointAllowed, type MergedPermissionsConfig } from '../../permissions/index.ts';
import { loadSourceConfig } from '../../sources/index.ts';
import { parseMcpName, textOf, type ToolCall } from './tool-call.ts';

/** A request to a REST API, as the model wrote it. */
export interface ApiCall {
  method: string;
  path: string;
}

/**
 * Null for any other tool. An API has one tool, `api_<slug>`, on a server of its own or on the one that all APIs share;
 * an MCP server can call its tools the same.
 */
export function readApiCall({ name, input }: ToolCall, workspaceRootPath: string): ApiCall | null {
  const { server, tool } = parseMcpName(name) ?? {};
  if (!server || !tool) return null;
  const slug = server === 'api-bridge' ? tool.replace('api_', '') : server;
  if (tool !== `api_${slug}` || loadSourceConfig(workspaceRootPath, slug)?.type !== 'api') return null;
  return { method: textOf(input.method || 'GET'), path: textOf(input.path ?? '') };
}

export function isReadingCall({ method }: ApiCall): boolean {
  return method.toUpperCase() === 'GET';
}

/** Whether a rule lets the request change something in Explore mode. */
export function isAllowedCall({ method, path }: ApiCall, rules: MergedPermissionsConfig): boolean {
  // "/delete#/search" and "/search/../delete" match a rule for searching, and are sent as "/delete".
  const isSentAsWritten = !/[#\\\s]|(?:^|\/)(?:\.|%2e){1,2}(?:[/?]|$)/i.test(path);
  const withoutQuery = path.replace(/\?.*/, '');
  return isSentAsWritten && [path, withoutQuery].every((text) => isApiEndpointAllowed(method, text, rules));
}
