/*
 * Maps an API address to a service by exact host, and by path where several services share one
 * host. The three exported functions take their parts from `split`, which turns a missing or
 * malformed address into empty strings, so these match nothing and give undefined.
 */
import type { GoogleService, MicrosoftService, SlackService } from '@zorva-agent/core';

// Finds the provider's service that an API address belongs to. The service decides which scopes a sign-in requests.

const GOOGLE_HOSTS = new Map<string, GoogleService>([
  ['calendar.googleapis.com', 'calendar'],
  ['drive.googleapis.com', 'drive'],
  ['gmail.googleapis.com', 'gmail'],
  ['docs.googleapis.com', 'docs'],
  ['sheets.googleapis.com', 'sheets'],
]);

/** The services that share the host www.googleapis.com. Only the path tells them apart. */
const GOOGLE_PATHS: [RegExp, GoogleService][] = [
  [/^\/calendar\//, 'calendar'],
  [/^\/drive\//, 'drive'],
  [/^\/gmail\//, 'gmail'],
  [/^\/(v1\/documents|documents\/)/, 'docs'],
  [/^\/(v4\/spreadsheets|spreadsheets\/)/, 'sheets'],
];

/**
 * The first match wins, so order matters: "/v1.0/sites/x/drives" is 'onedrive', not 'sharepoint'.
 * The patterns have no anchor because a version such as "/v1.0" comes first, and are in lower case
 * because `split` lowers the path.
 */
const MICROSOFT_GRAPH_PATHS: [RegExp, MicrosoftService][] = [
  [/\/me\/messages|\/me\/mailfolders|\/mail/, 'outlook'],
  [/\/me\/calendar|\/me\/events/, 'microsoft-calendar'],
  [/\/me\/drive|\/drives/, 'onedrive'],
  [/\/teams|\/chats/, 'teams'],
  [/\/sites/, 'sharepoint'],
];

export function inferGoogleServiceFromUrl(baseUrl?: string): GoogleService | undefined {
  const { host, path } = split(baseUrl);
  const isSharedHost = host === 'googleapis.com' || host === 'www.googleapis.com';
  return isSharedHost ? firstMatch(GOOGLE_PATHS, path) : GOOGLE_HOSTS.get(host);
}

export function inferSlackServiceFromUrl(baseUrl?: string): SlackService | undefined {
  return ['slack.com', 'api.slack.com'].includes(split(baseUrl).host) ? 'full' : undefined;
}

export function inferMicrosoftServiceFromUrl(baseUrl?: string): MicrosoftService | undefined {
  const { host, path } = split(baseUrl);
  if (host === 'graph.microsoft.com') return firstMatch(MICROSOFT_GRAPH_PATHS, path);
  return ['outlook.office.com', 'outlook.office365.com'].includes(host) ? 'outlook' : undefined;
}

/**
 * `hostname` leaves out the port and any user name before an "@", so neither can pass for the
 * host. Without the `canParse` check, `new URL` would throw on malformed text.
 */
function split(url = ''): { host: string; path: string } {
  if (!URL.canParse(url)) return { host: '', path: '' };
  const { hostname, pathname } = new URL(url);
  return { host: hostname, path: pathname.toLowerCase() };
}

function firstMatch<Service>(paths: [RegExp, Service][], path: string): Service | undefined {
  return paths.find(([pattern]) => pattern.test(path))?.[1];
}
