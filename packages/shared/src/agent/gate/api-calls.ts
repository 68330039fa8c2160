import { inferSlackServiceFromUrl } from '../../auth/index.ts';
import { isApiEndpointAllowed, type MergedPermissionsConfig } from '../../permissions/index.ts';
import { loadConfigByTool } from '../../sources/index.ts';
import { toApiToolName } from '../../utils/index.ts';
import { parseMcpName, textOf, type ToolCall } from './tool-call.ts';

/** A request to a REST API, as the model wrote it. */
export interface ApiCall {
  method: string;
  path: string;
  isReading: boolean;
}

/**
 * Null for any other tool. An API has one tool, `api_<slug>`, on a server of its own or on the one that all APIs share;
 * an MCP server can call its tools the same.
 */
export function readApiCall({ name, input }: ToolCall, workspaceRootPath: string): ApiCall | null {
  const { tool } = parseMcpName(name) ?? {};
  const source = tool?.startsWith('api_') ? loadConfigByTool(workspaceRootPath, name) : null;
  if (source?.type !== 'api' || tool !== toApiToolName(source.slug)) return null;
  const method = textOf(input.method || 'GET');
  const path = textOf(input.path ?? '');
  const isReading = method.toUpperCase() === 'GET' && (findReadingNames(source.api.baseUrl)?.test(path) ?? true);
  return { method, path, isReading };
}

/** Some services also take a GET for what changes something, such as `/chat.delete`: there the name tells. */
function findReadingNames(baseUrl: string): RegExp | undefined {
  if (inferSlackServiceFromUrl(baseUrl)) return SLACK_READING;
  return /^https?:\/\/api\.telegram\.org(?![\w.-])/i.test(baseUrl) ? TELEGRAM_READING : undefined;
}

const SLACK_READING = new RegExp(
  '^/?(?:api/)?(?:search\\.\\w+|[\\w.]+\\.(?:' +
    'list|get|get[A-Z]\\w*|info|history|replies|members|conversations|identity|lookupByEmail|test|\\w+(?:Info|Logs)' +
    '))(?:\\?[^#]*)?$',
);

/** The bot's key stands in the path. Files have theirs. */
const TELEGRAM_READING = /^\/?(?:(?:bot[\w:-]+\/)?get\w+(?:\?[^#]*)?|file\/bot[\w:-]+(?:\/\w[\w.-]*)+)$/i;

/** Whether a rule lets a request that is no reading one pass in Explore mode. */
export function isApiCallAllowedWithConfig({ method, path }: ApiCall, rules: MergedPermissionsConfig): boolean {
  // "/delete#/search" and "/search/../delete" match a rule for searching, and are sent as "/delete". Some servers also
  // read "%2F" as "/", "%252E" as "." and "..;" as "..".
  const isSentAsWritten = !/[#\\\s]|(?:^|\/|%(?:25)*(?:2f|5c))(?:\.|%(?:25)*2e){1,2}(?:[/?;%]|$)/i.test(path);
  const withoutQuery = path.replace(/\?.*/, '');
  // A GET that changes something needs the rule that its POST would.
  const ruleMethod = method.toUpperCase() === 'GET' ? 'POST' : method;
  return isSentAsWritten && [path, withoutQuery].every((text) => isApiEndpointAllowed(ruleMethod, text, rules));
}
