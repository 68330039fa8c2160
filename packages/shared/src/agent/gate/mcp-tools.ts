import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { parseMcpName } from './tool-call.ts';

// Only its name tells what an MCP tool does. The rules say which names mean reading.

/** What the built-in patterns look for: as mere letters, "get" is in "widgets" and "read" in "reply_thread". */
const READING_WORDS = new Map([
  ['search', /search/],
  ['list', /\blists?\b/],
  ['get', /\bget\b/],
  ['read', /\bread\b/],
]);

const VERBS =
  'add|append|approve|archive|assign|cancel|clear|create|decline|delete|disable|drop|duplicate|edit|enable|execute|' +
  'grant|insert|install|invite|mark|modify|overwrite|publish|purge|register|reject|remove|rename|replace|reply|revoke|' +
  'save|send|submit|subscribe|unarchive|uninstall|unsubscribe|update|upload|upsert|write';
/** They can be things, as in "get_run" and "list_merge_requests". */
const VERBS_OR_THINGS =
  'accept|clone|close|comment|commit|convert|copy|deploy|empty|follow|fork|import|join|label|leave|lock|merge|move|' +
  'patch|post|push|put|reset|restore|run|schedule|set|share|start|stop|sync|transfer|trigger';
// So can a list, as in "list_move" and "mailing_list_post".
const CHANGE = new RegExp(`\\b(${VERBS})\\b|^(${VERBS_OR_THINGS})\\b|\\blist\\b.* (${VERBS_OR_THINGS})$`);

/** Whether the tool may run in Explore mode. One whose name says that it changes something needs a rule with that verb. */
export function isReadOnlyMcpTool(name: string, { readOnlyMcpPatterns }: MergedPermissionsConfig): boolean {
  const tool = parseMcpName(name)?.tool;
  if (!tool) return false;
  const words = toWords(tool);
  const verb = CHANGE.exec(words)?.slice(1).find(Boolean);
  return readOnlyMcpPatterns.some((pattern) => {
    // A source's own patterns are bound to its name.
    const rule = pattern.source.replace(/^\^?mcp__.+?__(?:\.\*\(\?:(.*)\)$)?/, '$1');
    const isFound = READING_WORDS.get(rule)?.test(words) ?? pattern.test(name);
    return isFound && (!verb || toWords(rule.replace(/\\./g, ' ')).split(' ').includes(verb));
  });
}

/** "delete target" for "deleteTarget", "delete-target" and "DELETE_TARGET". */
function toWords(name: string): string {
  return name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[^a-z\d]+/gi, ' ')
    .trim()
    .toLowerCase();
}
