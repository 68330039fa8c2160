/*
 * Checks both ways to find a logo: the quick one, which only derives an address, and the thorough
 * one, which probes websites. A simulated `fetch` answers from the `web` map, so a test describes
 * the web by filling the map and then looks at the address that comes back. The map is emptied
 * before each test, but the provider tables inside the tested module live on, which makes the
 * order of some steps and tests matter.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FolderSourceConfig } from '@zorva-agent/core';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { LEGACY_CONFIG_DIR } from '../directories/index.ts';
import {
  _resetProviderDomainCache,
  deriveServiceUrl,
  extractRootDomain,
  getHighQualityLogoUrl,
  getLogoUrl,
} from './logos.ts';

/**
 * The answers of the simulated `fetch`, by address: an image, or a web page with this `<head>`. For every other address
 * it returns an error.
 */
const web = new Map<string, 'image' | { head: string }>();

beforeEach(() => {
  web.clear();
  vi.stubGlobal('fetch', async (url: string, { method = 'GET' }: RequestInit = {}) => {
    const found = web.get(url);
    // The type claims an image even here, so only a check of the status can tell that the address
    // is dead.
    if (!found) return new Response('Not found', { status: 404, headers: { 'content-type': 'image/png' } });
    if (found === 'image') return new Response(null, { headers: { 'content-type': 'image/png' } });
    // A page exists but is no image, so a probe of its address must fail on the type alone.
    if (method === 'HEAD') return new Response(null, { headers: { 'content-type': 'text/html' } });
    return new Response(`<!doctype html><HTML><Head lang="en">${found.head}</Head><body></body></HTML>`);
  });
});
afterEach(() => vi.unstubAllGlobals());

const shownSite = (logoUrl: string | null) => logoUrl && new URL(logoUrl).searchParams.get('url');

// "localhost:3000" parses as a URL with the scheme "localhost:" and an empty host, and so gives
// null. For "mcp.example.co.uk", the last two labels form a known suffix, so three labels are kept
// instead of two.
test.each([
  ['http://localhost:3000/mcp', null],
  ['http://printer.local', null],
  ['http://192.168.1.5:80/', null],
  ['http://[::1]/', null],
  ['localhost:3000', null],
  ['no address', null],
  ['https://mcp.example.co.uk/sse', 'https://example.co.uk'],
  ['https://api.v2.example.com', 'https://example.com'],
])('the quick logo of %s', (url, site) => expect(shownSite(getLogoUrl(url))).toBe(site));

test('a host name without a subdomain is not shortened', () => {
  expect(['intranet', 'co.uk', 'example.com'].map(extractRootDomain)).toEqual(['intranet', 'co.uk', 'example.com']);
});

test('a known provider has a logo, regardless of its address', () => {
  mkdirSync(LEGACY_CONFIG_DIR, { recursive: true });
  const domains = { acme: 'acme.example', gmail: 'other.example' };
  writeFileSync(join(LEGACY_CONFIG_DIR, 'provider-domains.json'), JSON.stringify({ version: 1, domains }));
  // The table of domains is built once and then kept, so the reset must follow the writing of the
  // file. Otherwise a table from an earlier lookup would lack "acme".
  _resetProviderDomainCache();
  expect(shownSite(getLogoUrl('http://localhost', 'GitHub'))).toBe('https://github.com');
  expect(shownSite(getLogoUrl('http://localhost', 'acme'))).toBe('https://acme.example');
  // The file names another domain for "gmail", but the built-in entry overrides it.
  expect(shownSite(getLogoUrl('http://localhost', 'gmail'))).toBe('https://mail.google.com');
  expect(getLogoUrl('http://localhost', 'teams')).toMatch(/teams.*\.svg$/);
});

test('the web address of a source is its server, or else derived from its provider', () => {
  const common = { id: 'x', name: 'X', slug: 'x', enabled: true, provider: 'acme' };
  const local: FolderSourceConfig = { ...common, type: 'mcp', mcp: { transport: 'stdio', command: 'x' } };
  const remote: FolderSourceConfig = { ...common, type: 'mcp', mcp: { url: 'https://mcp.acme.dev', authType: 'none' } };
  expect([local, remote].map(deriveServiceUrl)).toEqual(['https://acme.com', 'https://mcp.acme.dev']);
});

describe('the thorough lookup', () => {
  const find = () => getHighQualityLogoUrl('https://api.example.com/v1');

  test('prefers icons of the full host name to those of its domain, and tries the usual paths in order', async () => {
    web.set('https://example.com/favicon.svg', 'image');
    expect(await find()).toBe('https://example.com/favicon.svg');
    web.set('https://api.example.com/icon.svg', 'image');
    web.set('https://api.example.com/favicon.png', 'image');
    // The full host now wins although the icon of example.com still exists. Among its two icons
    // the order of the path list decides, not the format: /favicon.png stands before /icon.svg.
    expect(await find()).toBe('https://api.example.com/favicon.png');
  });

  const small = '<link rel="icon" sizes="32x32" href="/32.png">';
  // This kind of icon must be skipped. If it counted, its .svg ending would make it win over the
  // 180 pixel image.
  const mask = '<link rel="mask-icon" href="/mask.svg">';
  const large = "<LINK sizes='180x180' rel='Apple-Touch-Icon' href='img/180.png'>";
  // Widths below 128 pixels are not compared, so 32 wins over 48 by standing first. The broken
  // tags guard the running time: a search that ran on past each "<" would take quadratic time.
  test.each([
    ['the largest', small + mask + large, 'https://example.com/img/180.png'],
    [
      'the first one if all are small',
      `${small}<link rel="icon" sizes="48x48" href="/48.png">`,
      'https://example.com/32.png',
    ],
    [
      'an SVG file',
      `${small}${large}<link rel="shortcut icon" href="//cdn.example/a.svg">`,
      'https://cdn.example/a.svg',
    ],
    [
      'none that is embedded in the page',
      `<link rel="icon" href="data:image/png;base64,AA=="> ${small}`,
      'https://example.com/32.png',
    ],
    ['the first one before 200,000 broken ones', small + '<link '.repeat(200_000), 'https://example.com/32.png'],
  ])('chooses among the icons of the start page: %s', async (_, head, icon) => {
    // The key has no slash at the end, because the simulated `fetch` compares the address exactly
    // as it is passed.
    web.set('https://example.com', { head });
    web.set(icon, 'image');
    expect(await find()).toBe(icon);
  });

  test('uses the favicon service if nothing else is found', async () => {
    web.set('https://example.com', { head: small });
    // The page lists /32.png, but that address gives an error. The fallback names the full host,
    // not the shortened domain.
    expect(shownSite(await find())).toBe('https://api.example.com');
    expect(await getHighQualityLogoUrl('http://localhost')).toBeNull();
  });

  test('uses a fixed icon only if it still exists', async () => {
    // Both addresses are read first, because the failed probe of the "teams" icon below deletes
    // its entry for good. For the same reason, the earlier test that expects the fixed "teams"
    // icon must run before this one.
    const [teams, sheets] = [getLogoUrl('', 'teams'), getLogoUrl('', 'sheets')];
    web.set(sheets ?? '', 'image');
    expect(await getHighQualityLogoUrl('', 'sheets')).toBe(sheets);
    expect(shownSite(await getHighQualityLogoUrl('', 'teams'))).toBe('https://teams.microsoft.com');
    expect(getLogoUrl('', 'teams')).not.toBe(teams);
  });
});
