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
 * Returns the request of a tool call, or null if the tool does not belong to an API. Every API has one tool, named
 * `api_<slug>`, on its own server or on one that all APIs share. The name alone proves nothing, because an MCP server
 * can use it too. So the type of the source is checked.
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

/**
 * For most services, every GET request counts as reading. Slack and Telegram also have GET requests that change
 * something, such as `/chat.delete`. For these two, returns a pattern that matches the paths that only read.
 */
function findReadingNames(baseUrl: string): RegExp | undefined {
  if (inferSlackServiceFromUrl(baseUrl)) return SLACK_READING;
  return /^https?:\/\/api\.telegram\.org(?![\w.-])/i.test(baseUrl) ? TELEGRAM_READING : undefined;
}

const SLACK_READING = new RegExp(
  '^/?(?:api/)?(?:search\\.\\w+|[\\w.]+\\.(?:' +
    'list|get|get[A-Z]\\w*|info|history|replies|members|conversations|identity|lookupByEmail|test|\\w+(?:Info|Logs)' +
    '))(?:\\?[^#]*)?$',
);

/** In Telegram's API, every path contains the bot's key, as in `/bot<key>/getMe`. This includes the paths of files. */
const TELEGRAM_READING = /^\/?(?:(?:bot[\w:-]+\/)?get\w+(?:\?[^#]*)?|file\/bot[\w:-]+(?:\/\w[\w.-]*)+)$/i;

/** Checks whether a rule allows a changing request in Explore mode. */
export function isApiCallAllowedWithConfig({ method, path }: ApiCall, rules: MergedPermissionsConfig): boolean {
  // Refuses a path that is sent in another form than the model wrote it. For example, "/delete#/search" and
  // "/search/../delete" match a rule for searching, but are sent as "/delete". Some servers also read "%2F" as "/",
  // "%252E" as "." and "..;" as "..".
  const isSentAsWritten = !/[#\\\s]|(?:^|\/|%(?:25)*(?:2f|5c))(?:\.|%(?:25)*2e){1,2}(?:[/?;%]|$)/i.test(path);
  const withoutQuery = path.replace(/\?.*/, '');
  // A GET request that changes something needs the same rule as a POST request.
  const ruleMethod = method.toUpperCase() === 'GET' ? 'POST' : method;
  return isSentAsWritten && [path, withoutQuery].every((text) => isApiEndpointAllowed(ruleMethod, text, rules));
}
