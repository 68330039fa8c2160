import { lookup } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';

// Checks the addresses that a web server asks us to request. It must not lead us to this machine or its local network.

export type UrlSafetyResult = { safe: true } | { safe: false; reason: string };

const loopback = new BlockList();
loopback.addSubnet('127.0.0.0', 8, 'ipv4');
loopback.addAddress('::1', 'ipv6');

const inner = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  inner.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['::', 96],
  ['fc00::', 7],
  ['fe80::', 10],
] as const) {
  inner.addSubnet(network, prefix, 'ipv6');
}

/** Whether the address is safe to request, judged by its text alone. */
export function isUrlSafeToFetch(url: string): UrlSafetyResult {
  if (!URL.canParse(url)) return { safe: false, reason: 'Invalid URL' };
  const parsed = new URL(url);
  if (parsed.protocol !== 'https:') return { safe: false, reason: 'URL must use HTTPS' };
  if (isLoopback(parsed)) return { safe: false, reason: 'Localhost not allowed' };
  if (isIn(inner, hostOf(parsed))) return { safe: false, reason: 'Private IP range not allowed' };
  return { safe: true };
}

export function isLoopback(url: URL): boolean {
  const host = hostOf(url);
  return /(^|\.)localhost$/.test(host) || isIn(loopback, host);
}

/** Whether the host's name resolves to this machine or its local network. */
export async function leadsInside(url: URL): Promise<boolean> {
  // A name without an address counts as outside. The request itself then reports the error.
  const found = await lookup(hostOf(url), { all: true }).catch(() => []);
  return found.some(({ address }) => isIn(inner, address));
}

/** Returns the host without the brackets of an IPv6 address and without a final dot. */
function hostOf({ hostname }: URL): string {
  return hostname.replace(/^\[|\]$|\.$/g, '');
}

/** IPv4 addresses in IPv6 notation need no conversion, because `BlockList` recognises them. */
function isIn(list: BlockList, host: string): boolean {
  const family = isIP(host);
  return family !== 0 && list.check(host, family === 6 ? 'ipv6' : 'ipv4');
}
