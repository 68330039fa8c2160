import { decodeTarget } from '../lib/decode-target.ts';

// An agent can write any document in any mode. Showing it must send nothing out and must not move the application.

/** Elements that connect, embed, or hide or redirect links, and that a content policy does not fully govern. */
const REFUSED_TAGS = /<(?:link|base|meta|iframe|frame|frameset|fencedframe|object|embed|template)(?=[\s/>])/gi;

const REMOTE_IMAGES = /(?:\b(?:src|srcset|background|poster)\s?=\s?|url\()\s?["']?(?:https?:)?\/\/([^\s/"')>?#]+)/gi;

/** The text for a sandboxed frame. */
export function confineHtml(html: string, loadsImages: boolean): string {
  const policy = `default-src 'none'; style-src 'unsafe-inline'; font-src 'self' data:; img-src data:${loadsImages ? ' http: https:' : ''}`;
  const head = `<meta http-equiv="Content-Security-Policy" content="${policy}"><meta http-equiv="x-dns-prefetch-control" content="off"><meta name="referrer" content="no-referrer">`;
  // A tag's name has no second spelling, so this holds however the rest is parsed. The new one is empty and invisible.
  return head + html.replace(REFUSED_TAGS, '<basefont');
}

/** The hosts that a document names for its images, to tell the user. What this misses stays blocked. */
export function remoteImageHosts(html: string): string[] {
  return [
    ...new Set(Array.from(html.matchAll(REMOTE_IMAGES), ([, host = '']) => host.slice(host.lastIndexOf('@') + 1))),
  ];
}

/** Handles a click inside a document: a web or mail link goes to the host, and no link navigates. Returns its target. */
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

/** A frame is laid out on the page's own thread, so a document must not ask for more than this. */
const MAX_ELEMENTS = 50_000;

export function isTooLarge(html: string): boolean {
  let elements = 0;
  for (const _ of html.matchAll(/<[a-z]/gi)) if (++elements > MAX_ELEMENTS) return true;
  return /<use[\s/>]/i.test(html) && hasTooManyCopies(html);
}

/** In a drawing, `use` copies an element with all the copies in it: a few lines make millions. */
function hasTooManyCopies(html: string): boolean {
  // A document without a window loads nothing and copies nothing.
  const inert = new DOMParser().parseFromString(confineHtml(html, false), 'text/html');
  const uses = Document.prototype.querySelectorAll.call(inert, 'use');
  const targetOf = (use: Element) => {
    const address = use.getAttribute('href') ?? use.getAttribute('xlink:href') ?? '';
    const id = URL.parse(address, 'https://document.invalid')?.hash.slice(1) ?? '';
    return Document.prototype.getElementById.call(inert, decodeTarget(id));
  };
  let copies = 0;
  const waiting = [...uses];
  for (const element of waiting) {
    const target = element.localName === 'use' ? targetOf(element) : null;
    if (!target) continue;
    const copied = [target, ...Element.prototype.querySelectorAll.call(target, '*')];
    copies += copied.length;
    if (copies > MAX_ELEMENTS) return true;
    waiting.push(...copied);
  }
  return false;
}
