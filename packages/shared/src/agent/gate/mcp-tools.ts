import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { parseMcpName } from './tool-call.ts';

// Only its name tells what an MCP tool does. The rules say which names mean reading.

/** What the built-in patterns look for: as mere letters, "get" is in "widgets" and "read" in "reply_thread". */
const READING_WORDS = new Map([
  ['search', /(?<!re)search/],
  ['list', /\blists?\b/],
  ['get', /\bget\b/],
  ['read', /\bread\b/],
]);

const VERBS =
  'abort|activate|add|append|apply|approve|archive|assign|attach|ban|cancel|clear|configure|create|deactivate|' +
  'decline|delete|destroy|detach|disable|dismiss|drop|duplicate|edit|enable|erase|evaluate|exec|execute|grant|' +
  'insert|install|invite|invoke|kick|kill|manage|mark|migrate|modify|mute|overwrite|pay|promote|publish|purge|' +
  'register|reject|remove|rename|reorder|replace|reply|resolve|revert|revoke|save|send|submit|subscribe|terminate|' +
  'toggle|truncate|unarchive|unassign|unblock|uninstall|unlink|unlock|unpin|unset|unsubscribe|update|upload|upsert|' +
  'wipe|write';
/** They can be things, as in "get_run" and "list_merge_requests". */
const VERBS_OR_THINGS =
  'accept|block|change|charge|click|clone|close|comment|commit|complete|convert|copy|deploy|empty|fill|follow|fork|' +
  'import|join|label|leave|link|lock|merge|move|order|patch|pause|pin|post|push|put|refund|release|reset|restore|' +
  'resume|run|schedule|set|share|star|start|stop|sync|tag|transfer|trash|trigger|type';
const CHANGE = new RegExp(
  [
    `\\b(${VERBS})\\b`,
    `(?:^|\\b(?:and|or|then) )(${VERBS_OR_THINGS})\\b`,
    // Here it is no verb that reads: "list_move", "mailing_list_post", "asana_move_task_to_list", "thread_set_read".
    `\\blist\\b.* (${VERBS_OR_THINGS})$`,
    `^(?:(?!get|list|read|search)\\w+ )+(${VERBS_OR_THINGS})\\b.* (?:as|from|into|to)\\b`,
    '\\b(set)\\b.* read$',
  ].join('|'),
);

/** Whether the tool may run in Explore mode. One whose name says that it changes something needs a rule with that verb. */
export function isReadOnlyMcpTool(name: string, { readOnlyMcpPatterns }: MergedPermissionsConfig): boolean {
  const { server, tool } = parseMcpName(name) ?? {};
  if (!server || !tool) return false;
  const words = toWords(tool);
  // Many servers put their own name in front: "trello_copy_list".
  const ownName = `${toWords(server)} `;
  const action = words.startsWith(ownName) ? words.slice(ownName.length) : words;
  const verb = CHANGE.exec(action)?.slice(1).find(Boolean);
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
