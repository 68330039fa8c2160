import { shortHash } from './short-hash.ts';
import { toSlug } from './slugs.ts';

// An agent runtime and its provider take only ASCII letters, digits, "-" and "_" in a tool's name, and a server's name ends
// at two underscores. A source's folder may have any name.

const FITTING_NAME = /^_?[a-z\d-]+(?:_[a-z\d-]+)*$/i;
/** The application's own servers. A source with such a name would take their place. */
const OWN_SERVERS = new Set(['api-bridge', 'preferences', 'session', 'zorva-agents-docs']);
/** The Claude runtime keeps these names for servers of its own, and leaves out any other. */
const RUNTIME_SERVERS = new Set(['claude-in-chrome', 'computer-use', 'ide']);

/** The name of a source's tool server: its slug, or where that does not fit or is taken, one that no other source has. */
export function toServerName(slug: string): string {
  if (FITTING_NAME.test(slug) && !OWN_SERVERS.has(slug) && !RUNTIME_SERVERS.has(slug)) return slug;
  return `${toSlug(slug, 20) || 'source'}-${shortHash(slug)}`;
}

/** A skill's name in the Claude runtime, which would write each character of a Japanese one as "-". */
export function toSkillName(slug: string): string {
  return /^[\w-]+$/.test(slug) ? slug : `${toSlug(slug, 20) || 'skill'}-${shortHash(slug)}`;
}

/** The name of the one tool that a REST API has. */
export function toApiToolName(slug: string): string {
  return `api_${toServerName(slug)}`;
}

/** The source that a tool belongs to, by the tool's full name. The APIs of Codex and Copilot share a server. */
export function findToolSource(toolName: string, slugs: Iterable<string>): string | undefined {
  return [...slugs].find(
    (slug) =>
      toolName.startsWith(`mcp__${toServerName(slug)}__`) || toolName === `mcp__api-bridge__${toApiToolName(slug)}`,
  );
}

/** For rules, in which people write the slug: a tool's full name, or a pattern for it, with the server's name. */
export function withServerNames(pattern: string): string {
  return pattern.replace(/mcp__([^\\^$.*+?()[\]{}|]+?)__/g, (name, slug: string) =>
    OWN_SERVERS.has(slug) ? name : `mcp__${toServerName(slug)}__`,
  );
}
