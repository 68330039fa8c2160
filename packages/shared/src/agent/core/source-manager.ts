import type { LoadedSource } from '@zorva-agent/core';
import { getAuthToolName, sourceNeedsAuthentication } from '../../auth/index.ts';
import { asAttribute, asFact } from '../../prompts/index.ts';
import { createLogger, findMissingToolSource, toServerName } from '../../utils/index.ts';
import { isRefusal } from '../gate/index.ts';

const log = createLogger('agent');

interface InactiveSourceToolError {
  sourceSlug: string;
  toolName: string;
}

/** Keeps the state of a workspace's sources for one agent, and describes them to the model. */
export class SourceManager {
  #allSources: LoadedSource[] = [];
  /** Sources whose tools are available. */
  #activeSlugs = new Set<string>();
  /** Sources that the user has switched on. */
  #intendedSlugs = new Set<string>();
  /** Sources that were already introduced to the model. */
  readonly #knownSlugs = new Set<string>();

  /**
   * Each server has the slug of its source as its name. `intendedSlugs` are the sources that the user has switched on.
   * If it is absent, the sources of the given servers count as switched on.
   */
  updateActiveState(mcpServerNames: string[], apiServerNames: string[], intendedSlugs?: string[]): void {
    this.#activeSlugs = new Set([...mcpServerNames, ...apiServerNames]);
    this.#intendedSlugs = new Set(intendedSlugs ?? this.#activeSlugs);
    log.debug(`Active sources: ${[...this.#activeSlugs].join(', ') || 'none'}`);
    const failed = [...this.#intendedSlugs].filter((slug) => !this.#activeSlugs.has(slug));
    if (failed.length > 0) log.debug(`Sources with failed builds: ${failed.join(', ')}`);
  }

  setAllSources(sources: LoadedSource[]): void {
    this.#allSources = sources;
  }

  getAllSources(): LoadedSource[] {
    return this.#allSources;
  }

  isSourceActive(slug: string): boolean {
    return this.#activeSlugs.has(slug);
  }

  getActiveSlugs(): ReadonlySet<string> {
    return this.#activeSlugs;
  }

  getIntendedSlugs(): ReadonlySet<string> {
    return this.#intendedSlugs;
  }

  /** Makes the next message introduce the source again. */
  markSourceUnseen(slug: string): void {
    this.#knownSlugs.delete(slug);
  }

  resetSeenSources(): void {
    this.#knownSlugs.clear();
  }

  /**
   * Returns the blocks about sources for one message. Call it once per message, because it marks new sources as
   * introduced.
   */
  formatSourceState(): string {
    const isFirst = this.#knownSlugs.size === 0;
    const unseen = this.#allSources.filter(({ config }) => !this.#knownSlugs.has(config.slug));
    for (const { config } of unseen) this.#knownSlugs.add(config.slug);
    const isIntended = ({ config }: LoadedSource) => this.#intendedSlugs.has(config.slug);

    const active = [...this.#intendedSlugs]
      .toSorted()
      .map((slug) => asFact(slug) + (this.#activeSlugs.has(slug) ? '' : ' (no tools)'));
    const inactive = this.#allSources
      .filter((source) => !isIntended(source))
      .map((source) => `${asFact(source.config.slug)} (${whyInactive(source)})`);
    const block = [
      '<sources>',
      `Active: ${active.join(', ') || 'none'}`,
      ...(inactive.length > 0 ? [`Inactive: ${inactive.join(', ')}`] : []),
      ...(unseen.length > 0 ? ['', ...(isFirst ? [] : ['New:'])] : []),
      ...unseen.map(introduce),
      '</sources>',
    ].join('\n');
    return [block, ...this.#allSources.filter(isIntended).flatMap(formatIssue)].join('\n\n');
  }

  /**
   * Returns the source of a failed tool call if that source exists but is not active. Returns null for a refused call, so
   * that a "no" does not activate the source.
   */
  detectInactiveSourceToolError(calledTool: string, errorText: string): InactiveSourceToolError | null {
    if (isRefusal(errorText)) return null;
    const toolName =
      /No (?:such )?tool available:\s*([^\s<]+)/i.exec(errorText)?.[1] ||
      calledTool ||
      /\bTool\s+['"`]([^'"`]+)['"`]\s+not found/i.exec(errorText)?.[1];
    const slugs = this.#allSources.map(({ config }) => config.slug);
    const sourceSlug = toolName && findMissingToolSource(toolName, slugs);
    return sourceSlug && !this.#activeSlugs.has(sourceSlug) ? { sourceSlug, toolName } : null;
  }
}

function introduce({ config }: LoadedSource): string {
  const { slug, tagline, provider } = config;
  const serverName = toServerName(slug);
  const spelling = serverName === slug ? '' : ` (in the names of its tools: ${serverName})`;
  return `- ${asFact(slug)}${spelling}: ${asFact(tagline || provider)}`;
}

function whyInactive(source: LoadedSource): string {
  if (!source.config.enabled) return 'disabled';
  return sourceNeedsAuthentication(source) ? 'needs auth' : 'inactive';
}

/** Returns a block when the source's connection has failed or needs a sign-in, and otherwise nothing. */
function formatIssue(source: LoadedSource): string[] {
  const { slug, connectionStatus, connectionError } = source.config;
  if (connectionStatus !== 'needs_auth' && connectionStatus !== 'failed') return [];
  return [
    [
      `<source_issue source="${asAttribute(slug)}" status="${connectionStatus}">`,
      ...(connectionError ? [`Error: ${asFact(connectionError)}`] : []),
      '',
      ...howToFix(source),
      '</source_issue>',
    ].join('\n'),
  ];
}

function howToFix(source: LoadedSource): string[] {
  const { config } = source;
  const authTool = getAuthToolName(source);
  if (authTool) {
    return [
      'This source requires re-authentication. The user may have revoked access or the token expired.',
      `To fix: Re-authenticate using ${authTool}.`,
    ];
  }
  if (config.type === 'mcp' && config.mcp.transport === 'stdio') {
    return [
      'This is a local MCP server that is not responding. The server process may need to be restarted.',
      'To fix: Check if the server command/path is correct and the process can start.',
    ];
  }
  return [
    "This source's server is unreachable. It may be down or the URL may have changed.",
    'To fix: Check the server URL and network connectivity. Use WebSearch to verify the endpoint is correct.',
  ];
}
