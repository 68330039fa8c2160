let open: ((url: string) => Promise<void>) | undefined;

/** The application says, once, what opens an address in the user's browser. */
export function setUrlOpener(opener: (url: string) => Promise<void>): void {
  open = opener;
}

/** Opens a web page in the user's browser. */
export async function openUrl(url: string): Promise<void> {
  const isWebPage = URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol);
  if (!isWebPage) throw new Error('Only http and https addresses can be opened');
  if (!open) throw new Error('No browser can be opened here');
  await open(url);
}
