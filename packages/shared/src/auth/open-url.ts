let open: ((url: string) => Promise<void>) | undefined;

/** Sets the function that opens an address in the user's browser. The application calls this once. */
export function setUrlOpener(opener: (url: string) => Promise<void>): void {
  open = opener;
}

/** Opens a web page in the user's browser. `query` replaces fields of the same name in the address. */
export async function openUrl(address: string, query: Record<string, string> = {}): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url || !['http:', 'https:'].includes(url.protocol)) {
    throw new Error('Only http and https addresses can be opened');
  }
  if (!open) throw new Error('No browser can be opened here');
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  await open(url.href);
}
