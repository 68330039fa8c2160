import { BlockList, isIP } from 'node:net';

const loopback = new BlockList();
loopback.addSubnet('127.0.0.0', 8, 'ipv4');
loopback.addAddress('::1', 'ipv6');

export function isLoopback(url: URL): boolean {
  const host = hostOf(url);
  return /(^|\.)localhost$/.test(host) || isHostIn(loopback, host);
}

/** Returns the host without the brackets of an IPv6 address and without a final dot. */
export function hostOf({ hostname }: URL): string {
  return hostname.replace(/^\[|\]$|\.$/g, '');
}

/** IPv4 addresses in IPv6 notation need no conversion, because `BlockList` recognises them. */
export function isHostIn(list: BlockList, host: string): boolean {
  const family = isIP(host);
  return family !== 0 && list.check(host, family === 6 ? 'ipv6' : 'ipv4');
}

/**
 * Adds the missing "http://" or "https://" to an address that a person has typed, such as "localhost:4010". Only a
 * server on this computer gets "http://", because a key must not travel unencrypted unless the person asks for it.
 */
export function completeAddress(address: string): string {
  const withHttp = `http://${address}`;
  if (!address || /^https?:|:\/\//i.test(address) || !URL.canParse(withHttp)) return address;
  return isLoopback(new URL(withHttp)) ? withHttp : `https://${address}`;
}
