let open: ((url: string) => Promise<void>) | undefined;

/** The application says, once, what opens an address in the user's browser. */
export function setUrlOpener(opener: (url: string) => Promise<void>): void {
  open = opener;
}

/** Opens a web page in the user's browser. The query's fields take the place of those in the address. */
export async function openUrl(address: string, query: Record<string, string> = {}): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol)) {
    throw new Error('Only http and https addresses can be opened');
  }
  if (!open) throw new Error('No browser can be opened here');
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  await open(url.href);
}
