import { lookup } from 'node:dns/promises';
import { BlockList } from 'node:net';
import { hostOf, isHostIn, isLoopback } from '../utils/index.ts';

// Checks the addresses that a web server asks us to request. It must not lead us to this machine or its local network.

export type UrlSafetyResult = { safe: true } | { safe: false; reason: string };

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
  if (isHostIn(inner, hostOf(parsed))) return { safe: false, reason: 'Private IP range not allowed' };
  return { safe: true };
}

/** Whether the host's name resolves to this machine or its local network. */
export async function leadsInside(url: URL): Promise<boolean> {
  // A name without an address counts as outside. The request itself then reports the error.
  const found = await lookup(hostOf(url), { all: true }).catch(() => []);
  return found.some(({ address }) => isHostIn(inner, address));
}
