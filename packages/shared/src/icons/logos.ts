import { join } from 'node:path';
import * as z from 'zod';
import { LEGACY_CONFIG_DIR } from '../directories/index.ts';
import { createLogger, readJsonFileSync } from '../utils/index.ts';
import { findSiteIcon, urlExists } from './site-icons.ts';

const log = createLogger('icons');

// Finds the logo of a source's service. `getLogoUrl` derives an address without network access, and
// `getHighQualityLogoUrl` searches the web for a better one.

const GOOGLE_FAVICON_URL = 'https://t1.gstatic.com/faviconV2';

const MICROSOFT_ICONS = 'https://static2.sharepointonline.com/files/fabric/assets/brand-icons/product/svg';

/**
 * Logos of services whose websites show only their company's logo. `getHighQualityLogoUrl` removes an entry if its
 * address no longer works.
 */
const PROVIDER_ICON_URLS = new Map([
  ['docs', 'https://ssl.gstatic.com/docs/documents/images/kix-favicon7.ico'],
  ['sheets', 'https://ssl.gstatic.com/docs/spreadsheets/favicon3.ico'],
  ['outlook', `${MICROSOFT_ICONS}/outlook_48x1.svg`],
  ['microsoft-calendar', `${MICROSOFT_ICONS}/outlook_48x1.svg`],
  ['teams', `${MICROSOFT_ICONS}/teams_48x1.svg`],
  ['sharepoint', `${MICROSOFT_ICONS}/sharepoint_48x1.svg`],
]);

/** Domains that people know, for services whose API uses another domain. */
const STATIC_PROVIDER_DOMAINS = {
  gmail: 'mail.google.com',
  'google-calendar': 'calendar.google.com',
  calendar: 'calendar.google.com',
  'google-drive': 'drive.google.com',
  drive: 'drive.google.com',
  'google-docs': 'docs.google.com',
  'google-sheets': 'sheets.google.com',
  outlook: 'outlook.live.com',
  'microsoft-calendar': 'outlook.live.com',
  onedrive: 'onedrive.live.com',
  teams: 'teams.microsoft.com',
  sharepoint: 'sharepoint.com',
  github: 'github.com',
  linear: 'linear.app',
  slack: 'slack.com',
  notion: 'notion.so',
};

/** A file with the domains of further providers, which people and agents may edit. */
const PROVIDER_DOMAINS_CACHE_PATH = join(LEGACY_CONFIG_DIR, 'provider-domains.json');

const TWO_PART_SUFFIXES = ['co.uk', 'com.au', 'co.nz', 'co.jp', 'com.br', 'co.in'];

interface ServiceAddresses {
  provider?: string;
  api?: { baseUrl?: string };
  /** The configuration of a local server contains a transport, but no address. */
  mcp?: { transport?: string; url?: string };
}

/** Returns the web address of a source's service, derived from its configuration. */
export function deriveServiceUrl({ api, mcp, provider }: ServiceAddresses): string | null {
  return api?.baseUrl || mcp?.url || (provider ? `https://${provider}.com` : null);
}

/** Returns the address of a logo without network access. Returns null if the service is not public. */
export function getLogoUrl(serviceUrl: string, provider?: string): string | null {
  const direct = provider && PROVIDER_ICON_URLS.get(provider.toLowerCase());
  if (direct) return direct;
  const domain = provider && getProviderDomain(provider);
  if (domain) return faviconServiceUrl(domain);
  const host = publicHost(serviceUrl);
  return host && faviconServiceUrl(extractRootDomain(host));
}

/** Returns the best logo on the service's own website. May take several seconds. Never rejects. */
export async function getHighQualityLogoUrl(serviceUrl: string, provider?: string): Promise<string | null> {
  if (provider) {
    const key = provider.toLowerCase();
    const direct = PROVIDER_ICON_URLS.get(key);
    if (direct) {
      if (await urlExists(direct)) return direct;
      PROVIDER_ICON_URLS.delete(key);
      log.debug(`Direct icon URL broken for "${provider}", falling back to favicon API`);
    }
    const domain = getProviderDomain(provider);
    if (domain) return getHighQualityLogoUrl(`https://${domain}`);
  }
  const host = publicHost(serviceUrl);
  if (!host) return null;
  for (const domain of new Set([host, extractRootDomain(host)])) {
    const icon = await findSiteIcon(domain);
    if (icon) return icon;
  }
  return faviconServiceUrl(host);
}

let providerDomains: Map<string, string> | undefined;

/** Returns the domain that people associate with a provider. */
export function getProviderDomain(provider: string): string | undefined {
  providerDomains ??= new Map(Object.entries({ ...loadProviderDomainsCache(), ...STATIC_PROVIDER_DOMAINS }));
  return providerDomains.get(provider.toLowerCase());
}

export function loadProviderDomainsCache(): Record<string, string> {
  let content: unknown;
  try {
    content = readJsonFileSync(PROVIDER_DOMAINS_CACHE_PATH);
  } catch {
    // The file is optional. If it is damaged, only some logos are missing.
    return {};
  }
  const { data } = z.object({ domains: z.record(z.string(), z.string()) }).safeParse(content);
  if (!data) return {};
  log.debug(`Loaded ${Object.keys(data.domains).length} cached provider domains`);
  return data.domains;
}

/** For tests: makes the next lookup read the file with the domains again. */
export function _resetProviderDomainCache(): void {
  providerDomains = undefined;
}

export function extractDomain(url: string): string | null {
  return URL.canParse(url) ? new URL(url).hostname || null : null;
}

/** Returns the registered part of a host name, such as "example.com" for "api.example.com". */
export function extractRootDomain(host: string): string {
  const labels = host.split('.');
  return labels.slice(TWO_PART_SUFFIXES.includes(labels.slice(-2).join('.')) ? -3 : -2).join('.');
}

/** Returns null for a host in the user's own network. */
function publicHost(url: string): string | null {
  const host = extractDomain(url);
  const isPrivate = host === 'localhost' || /\.(?:invalid|local)$/.test(host ?? '') || /^[\d.]+$|^\[/.test(host ?? '');
  return isPrivate ? null : host;
}

function faviconServiceUrl(domain: string): string {
  return `${GOOGLE_FAVICON_URL}?client=SOCIAL&type=FAVICON&fallback_opts=TYPE,SIZE,URL&size=128&url=https://${domain}`;
}
