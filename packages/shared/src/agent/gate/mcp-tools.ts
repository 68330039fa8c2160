import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { parseMcpName, type ToolHints } from './tool-call.ts';

const READING_VERBS = new Set(['get', 'list', 'read', 'search']);
const JOINING_WORDS = new Set(['and', 'or', 'then']);
/**
 * A tool changes something if one of these words follows "list", "read" or "search": "list_add_items" adds items to a
 * list.
 */
const CHANGING_VERBS = new Set(
  [
    'ack add append approve assign attach cancel clear create deactivate delete destroy detach disable drop edit enable',
    'erase insert install mark move promote publish purge rebuild reject remove rename reorder replace reset revoke rotate',
    'send submit subscribe toggle uninstall unsubscribe update wipe write',
  ].flatMap((verbs) => verbs.split(' ')),
);
/** The listed things are named before one of these words: "list_items_for_user" lists items, not users. */
const LIMIT = /^(?:after|as|at|before|between|by|for|from|in|of|on|since|to|under|with|v?\d+)$/;
/** Words that mean several things: a plural such as "items", or a collection such as "inbox". */
const MANY =
  /[^s]s$|^(?:all|activity|calendar|catalog|children|content|data|dir|directory|feed|folder|history|inbox|info|inventory|log|media|metadata|people|schema|tree)$/;

/**
 * Checks whether the tool may run in Explore mode. If the server gives hints about the tool, the hints decide. Without
 * hints, the tool's name must mean reading, as in "list_items". Every other tool needs a permission rule that names it.
 */
export function isReadOnlyMcpToolWithConfig(
  name: string,
  rules: MergedPermissionsConfig,
  hints: ToolHints = {},
): boolean {
  const { server, tool } = parseMcpName(name) ?? {};
  if (!server || !tool) return false;
  const { readOnlyHint, destructiveHint } = hints;
  if (readOnlyHint && !destructiveHint) return true;
  const action = withoutServerName(toWords(tool), toWords(server));
  // If both hints are true, neither counts, because some servers always send `destructiveHint` with its default value.
  const isChange = !readOnlyHint && (destructiveHint || readOnlyHint === false);
  const found = findObjections(tool, action);
  const objections = isChange && found.length === 0 ? action : found;
  return rules.readOnlyMcpPatterns.some((pattern) =>
    objections.length === 0
      ? pattern.test(name) || pattern.test(action.join(' '))
      : pattern.test(name) && isNamedBy(pattern, name, objections),
  );
}

/** Returns the words in the name that do not mean reading, such as "add" in "list_add_items". */
function findObjections(tool: string, [verb = '', ...others]: string[]): string[] {
  // The runtimes replace special characters by "_", so a part of the name can be missing. For example, "list_削除"
  // deletes something, but its name becomes "list___".
  if (!/^[a-z\d]+(?:[-_./][a-z\d]+)*$/i.test(tool)) return [tool];
  if (!READING_VERBS.has(verb)) return [verb];
  const isOther = (word: string) => JOINING_WORDS.has(word) || (verb !== 'get' && CHANGING_VERBS.has(word));
  const objections = others.filter(isOther);
  if (verb !== 'list' || others.length === 0 || objections.length > 0) return objections;
  // After "list", the name must mean several things, because "list_items" reads items, but "list_item_for_sale" offers
  // an item.
  const end = others.findIndex((word) => LIMIT.test(word));
  const listed = others.at(end === -1 ? -1 : Math.max(end - 1, 0)) ?? '';
  return MANY.test(listed) ? [] : [listed];
}

/**
 * Checks whether a rule allows a tool although its name contains the words in `objections`. The rule must contain these
 * words too. For example, the rule "get|list" matches "list_add_items", but does not allow it, because "add" is missing
 * in the rule.
 */
function isNamedBy({ source }: RegExp, name: string, objections: string[]): boolean {
  if (source.includes(name)) return true;
  const words = toWords(source.replace(/^\^?mcp__.+?__/, '').replace(/\\./g, ' '));
  return words.some((word) => !READING_VERBS.has(word)) && objections.every((word) => words.includes(word));
}

/**
 * Removes the server's name from the start of a tool's name: "slack_list_channels" becomes "list_channels". The server
 * can also be named "slack-2" or "my-slack".
 */
function withoutServerName(words: string[], server: string[]): string[] {
  const [first = ''] = words;
  const start = READING_VERBS.has(first) ? -1 : server.indexOf(first);
  if (start < 0) return words;
  const end = words.findIndex((word, place) => word !== server[start + place] || CHANGING_VERBS.has(word));
  return words.slice(Math.max(end, 0));
}

/** Splits "deleteTarget", "delete-target" and "DELETE_TARGET" into "delete" and "target". */
function toWords(name: string): string[] {
  const text = name.replace(/([a-z\d])([A-Z])/g, '$1 $2').toLowerCase();
  return text.match(/[a-z\d]+/g) ?? [];
}
