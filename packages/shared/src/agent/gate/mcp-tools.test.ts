/*
 * These tests pin down which MCP tools may run in Explore mode without a question. Each case
 * passes a tool name, and sometimes server hints or an extra rule, through `isOpen`, which asks
 * `isReadOnlyMcpToolWithConfig` for the verdict. The first tables cover names alone, the later
 * ones how hints and rules change that verdict. Names stand in space-separated lists, and the
 * tables filter out the wrong ones and expect an empty list, so a failure shows the offending
 * names.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { SAFE_MODE_CONFIG } from '../../permissions/index.ts';
import { isReadOnlyMcpToolWithConfig } from './mcp-tools.ts';
import type { ToolHints } from './tool-call.ts';

const BUILT_IN_RULES = join(import.meta.dirname, '../../../../../apps/desktop/resources/permissions/default.json');
const builtIn = (JSON.parse(readFileSync(BUILT_IN_RULES, 'utf8')) as { allowedMcpPatterns: { pattern: string }[] })
  .allowedMcpPatterns;

function isOpen(tool: string, hints?: ToolHints, ownRules: string[] = [], server = 'crm'): boolean {
  // The list replaces the one in `SAFE_MODE_CONFIG`, so only the bundled rules and `ownRules`
  // count. Even a name that means reading needs one matching pattern. The patterns have no flags,
  // so `CRM_GET_CONTACT` can pass only through its lowercase words "get contact".
  const readOnlyMcpPatterns = [...builtIn.map(({ pattern }) => pattern), ...ownRules].map((text) => new RegExp(text));
  return isReadOnlyMcpToolWithConfig(`mcp__${server}__${tool}`, { ...SAFE_MODE_CONFIG, readOnlyMcpPatterns }, hints);
}

test.each([
  ['its verb means reading', 'get_file_contents getRun get_order get_copy_history search search_code crm-search'],
  ['it reads a page', 'read_wiki_page read_text_file crm_get_contact CRM_GET_CONTACT list get-issue-2'],
  ['it lists things', 'list_issues list_merge_requests listAllUsers list_directory list_allowed_directories'],
  ['it lists the things in something', 'list_issues_for_repo list_files_in_folder list_commits_since list_files_v2'],
  ['it lists something with many entries', 'list_audit_log list_calendar list_schema'],
])('allows a tool because %s', (_, names) => {
  expect(names.split(' ').filter((name) => !isOpen(name))).toEqual([]);
});

// A name is refused when a word in it does not mean reading and no rule contains that word. In
// `list_item_for_sale`, the word before "for" is "item", which is not plural.
// `crm_crm_get_contact` loses just one "crm", so its verb is still "crm".
test.each([
  ['another verb next to a reading word', 'broadcast_to_list buy_from_list check_off_list_item rotate_read_key'],
  ['an unknown verb', 'opt_out_of_list frobnicate_list thread_set_read mailing_list_post'],
  ['a second verb', 'read_and_ack get_or_create getAndSet searchAndDestroy search-then-buy list_and_delete_contacts'],
  ['a noun before its verb', 'list_update list_move list_add_items search_index_drop read_replica_promote'],
  [
    '"list" with the meaning of "offer for sale"',
    'list_item_for_sale list_property list_for_sale list_product_on_shop',
  ],
  ['a name that repeats', 'crm_crm_update_list crm_update_list crm_crm_get_contact'],
  ['letters inside a word', 'getaway_book readjust_prices listen research_start widgets'],
  ['letters that look alike or are invisible', 'gеt_contacts list_削除 list___ get_\u200bcontacts ｇet_x get_ list__x'],
  ['no verb', 'contacts crm _ -'],
])('refuses a tool because of %s', (_, names) => {
  // The arrow function keeps the index and the array of `filter` away from `isOpen`, which would
  // take them as hints and rules.
  expect(names.split(' ').filter((name) => isOpen(name))).toEqual([]);
});

// `bulk_delete_list_items` loses only "bulk", because removing stops at a changing verb; otherwise
// "list items" would remain and pass. `check_list_items` loses "check list", and "items" is no
// reading verb.
test.each([
  ['slack', 'slack_list_channels', 'slack_archive_channels'],
  ['slack-2', 'slack_list_channels', 'slack_2_archive_channels'],
  ['my-slack', 'slack_get_channel_history', 'my_slack_archive_channels'],
  ['search', 'search search_docs list_docs', 'search_and_replace'],
  ['check-list', 'list_items', 'check_list_items'],
  ['bulk-delete', 'get_contacts', 'delete_list_items bulk_delete_list_items'],
])("ignores the name of the source %s at the start of a tool's name", (server, open, closed) => {
  const isOpenHere = (name: string) => isOpen(name, {}, [], server);
  expect(open.split(' ').filter((name) => !isOpenHere(name))).toEqual([]);
  expect(closed.split(' ').filter(isOpenHere)).toEqual([]);
});

test("a server's hints are more important than the tool's name", () => {
  const tools = ['query_database', 'pull_request_read', 'API-post-search'];
  expect(tools.map((tool) => isOpen(tool, { readOnlyHint: true }))).toEqual([true, true, true]);
  expect(tools.map((tool) => isOpen(tool))).toEqual([false, false, false]);
  for (const hints of [
    { destructiveHint: true },
    { readOnlyHint: false },
    { readOnlyHint: false, destructiveHint: true },
  ]) {
    // For a tool that changes something, a harmless name is not enough: all its words become
    // objections that a rule has to contain.
    expect(isOpen('get_next_job', hints)).toBe(false);
    expect(isOpen('get', hints)).toBe(false);
  }
  // The two hints contradict each other, so the name decides.
  const both = { readOnlyHint: true, destructiveHint: true };
  expect([isOpen('get_contact', both), isOpen('drop_contact', both)]).toEqual([true, false]);
});

// A rule must match the name and also contain its objectionable words. `list_|get_` matches
// `buy_from_list_x`, but lacks "buy". `^mcp__crm__` names no word once the prefix is removed, so
// it opens only names without objections.
test.each<[rule: string, open: string, closed: string]>([
  ['create_draft$', 'create_draft', 'create_draft_and_send delete_draft'],
  ['^mcp__crm__create_', 'create_draft create_contact', 'delete_draft'],
  ['toggle', 'toggle_log', 'rotate_log'],
  ['browser_(navigate|snapshot)$', 'browser_navigate browser_snapshot', 'browser_click'],
  ['^mcp__crm__.*(?:list|get|contact)', 'get_contact', 'delete_contact broadcast_to_list get_or_create_contact'],
  ['list_|get_', 'list_contacts', 'buy_from_list_x get_or_create list_item_for_sale'],
  ['^mcp__crm__', 'get_contact', 'rotate delete_contact'],
  ['get_or_create', 'get_or_create', 'get_or_delete'],
])('the rule %s allows the tools that it names', (rule, open, closed) => {
  expect(open.split(' ').filter((name) => !isOpen(name, {}, [rule]))).toEqual([]);
  expect(closed.split(' ').filter((name) => isOpen(name, {}, [rule]))).toEqual([]);
});

// "delete" is already an objection, so the rule need not mention "draft". `get_next_job` has none,
// so the rule must contain "get", "next" and "job", and `get_next` lacks the last.
test.each([
  ['delete_draft', 'delete', true],
  // Only the server's hint says that this tool changes something.
  ['get_next_job', 'get_next', false],
  ['get_next_job', 'get_next_job', true],
])('%s, which changes something, with the rule %s: %s', (tool, rule, verdict) => {
  expect(isOpen(tool, { readOnlyHint: false }, [rule])).toBe(verdict);
  expect(isOpen(tool, { destructiveHint: true }, [rule])).toBe(verdict);
});
