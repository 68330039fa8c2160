import { shortHash } from './short-hash.ts';
import { toSlug } from './slugs.ts';

// Builds the names of tools and their servers, such as `mcp__github__search` for the tool "search" of the source
// "github". Agent runtimes and providers accept only ASCII letters, digits, "-" and "_" in these names. The folder of a
// source may have any name, so some names have to be converted.

const FITTING_NAME = /^_?[a-z\d-]+(?:_[a-z\d-]+)*$/i;
/** The application's own servers. A source with the same name would replace one of them. */
const OWN_SERVERS = new Set(['api-bridge', 'preferences', 'session', 'zorva-agents-docs']);
/** The Claude runtime reserves these names for its own servers, and ignores other servers with such a name. */
const RUNTIME_SERVERS = new Set(['claude-in-chrome', 'computer-use', 'ide']);

/**
 * Returns the name of a source's tool server. This is the slug. If the slug is invalid or reserved, the result is a
 * unique name derived from the slug.
 */
export function toServerName(slug: string): string {
  if (FITTING_NAME.test(slug) && !OWN_SERVERS.has(slug) && !RUNTIME_SERVERS.has(slug)) return slug;
  return `${toSlug(slug, 20) || 'source'}-${shortHash(slug)}`;
}

/**
 * Returns the skill's name for the Claude runtime. Converts a name with characters such as Japanese ones, because the
 * runtime would replace each of them with "-".
 */
export function toSkillName(slug: string): string {
  return /^[\w-]+$/.test(slug) ? slug : `${toSlug(slug, 20) || 'skill'}-${shortHash(slug)}`;
}

/** Returns the name of a REST API's only tool. */
export function toApiToolName(slug: string): string {
  return `api_${toServerName(slug)}`;
}

/**
 * Returns the source that a tool belongs to. `toolName` is the full name, such as `mcp__github__search`. In Codex and
 * Copilot, all REST APIs share one server, so the tool name decides there.
 */
export function findToolSource(toolName: string, slugs: Iterable<string>): string | undefined {
  return [...slugs].find(
    (slug) =>
      toolName.startsWith(`mcp__${toServerName(slug)}__`) || toolName === `mcp__api-bridge__${toApiToolName(slug)}`,
  );
}

/**
 * Returns the source of a tool that the runtime does not know, because the source is not active. The runtimes report such
 * a tool by the name that the model has used: `mcp__my-source__search`, in Codex `mcp__my_source__search`, and in Copilot
 * `my-source-search`.
 */
export function findMissingToolSource(toolName: string, slugs: Iterable<string>): string | undefined {
  const spell = (name: string) => name.replace(/[-_]/g, '[-_]');
  const isNamed = (slug: string) => {
    const api = `${spell('api-bridge')}(?:__|-)${spell(toApiToolName(slug))}$`;
    return new RegExp(`^(?:mcp__)?(?:${spell(toServerName(slug))}(?:__|-)|${api})`).test(toolName);
  };
  // The longest name fits best, because "my-source-search" could also be a tool of the source "my".
  return [...slugs].filter(isNamed).toSorted((a, b) => b.length - a.length)[0];
}

/**
 * Replaces the slugs of sources in a permission rule with the names of their servers, because people write slugs in
 * their rules. `pattern` is the full name of a tool, or a pattern for it.
 */
export function withServerNames(pattern: string): string {
  return pattern.replace(/mcp__([^\\^$.*+?()[\]{}|]+?)__/g, (name, slug: string) =>
    OWN_SERVERS.has(slug) ? name : `mcp__${toServerName(slug)}__`,
  );
}
