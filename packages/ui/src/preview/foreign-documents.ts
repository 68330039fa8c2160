// An agent can write any document in any mode. Showing it must send nothing out and must not move the application.

/** Elements that connect, embed, or hide or redirect links, and that a content policy does not fully govern. */
const REFUSED_TAGS = /<(?:link|base|meta|iframe|frame|frameset|fencedframe|object|embed|template)(?=[\s/>])/gi;

const REMOTE_IMAGES = /(?:\b(?:src|srcset|background|poster)\s?=\s?|url\()\s?["']?(?:https?:)?\/\/([^\s/"')>?#]+)/gi;

/** The text for a sandboxed frame. */
export function confineHtml(html: string, loadsImages: boolean): string {
  const policy = `default-src 'none'; style-src 'unsafe-inline'; font-src data:; img-src data:${loadsImages ? ' https:' : ''}`;
  const head = `<meta http-equiv="Content-Security-Policy" content="${policy}"><meta http-equiv="x-dns-prefetch-control" content="off"><meta name="referrer" content="no-referrer">`;
  // A tag's name has no second spelling, so this holds however the rest is parsed. The new one is empty and invisible.
  return head + html.replace(REFUSED_TAGS, '<basefont');
}

/** The hosts that a document names for its images, to tell the user. What this misses stays blocked. */
export function remoteImageHosts(html: string): string[] {
  return [...new Set(Array.from(html.matchAll(REMOTE_IMAGES), ([, host = '']) => host.replace(/.*@/, '')))];
}

/** Handles a click inside a document: a web or mail link goes to the host, and no link navigates. Answers its target. */
export function interceptLink(event: MouseEvent, onOpenUrl?: (url: string) => void): string | undefined {
  const link = event.composedPath().find(isLink);
  if (!link) return undefined;
  event.preventDefault();
  if (event.button > 1) return undefined;
  const target = (link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '').trim();
  if (/^(https?|mailto):/i.test(target)) onOpenUrl?.(target);
  return target;
}

/** A frame's elements are no instances of this page's classes. */
function isLink(target: EventTarget): target is Element {
  return 'localName' in target && (target.localName === 'a' || target.localName === 'area');
}
