import { decodeTarget } from '../lib/decode-target.ts';

// Agents can write any document, in every permission mode. Showing a document must not send data out or navigate the
// application.

/**
 * Elements that a document must not contain. They load or embed content, or hide or redirect links, and a content
 * security policy does not fully control them.
 */
const REFUSED_TAGS = /<(?:link|base|meta|iframe|frame|frameset|fencedframe|object|embed|template)(?=[\s/>])/gi;

const REMOTE_IMAGES = /(?:\b(?:src|srcset|background|poster)\s?=\s?|url\()\s?["']?(?:https?:)?\/\/([^\s/"')>?#]+)/gi;

/**
 * Prepares a document for a sandboxed frame. The document then loads nothing from the network, except images if
 * `loadsImages` is set.
 */
export function confineHtml(html: string, loadsImages: boolean): string {
  const policy = `default-src 'none'; style-src 'unsafe-inline'; font-src 'self' data:; img-src data:${loadsImages ? ' http: https:' : ''}`;
  const head = `<meta http-equiv="Content-Security-Policy" content="${policy}"><meta http-equiv="x-dns-prefetch-control" content="off"><meta name="referrer" content="no-referrer">`;
  // Replaces the names of the refused tags. HTML has only one way to write a tag's name, so this also works for
  // malformed tags. A `basefont` element is empty and invisible.
  return head + html.replace(REFUSED_TAGS, '<basefont');
}

/** Lists the hosts of a document's remote images, to show them to the user. Images that this misses stay blocked. */
export function remoteImageHosts(html: string): string[] {
  return [
    ...new Set(Array.from(html.matchAll(REMOTE_IMAGES), ([, host = '']) => host.slice(host.lastIndexOf('@') + 1))),
  ];
}

/**
 * Handles a click inside a document, and returns the target of the clicked link. Passes web and mail addresses to
 * `onOpenUrl`. The document itself never navigates.
 */
export function interceptLink(event: MouseEvent, onOpenUrl?: (url: string) => void): string | undefined {
  const link = event.composedPath().find(isLink);
  if (!link) return undefined;
  event.preventDefault();
  if (event.button > 1) return undefined;
  const target = (link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '').trim();
  if (/^(https?|mailto):/i.test(target)) onOpenUrl?.(target);
  return target;
}

/** Does not use `instanceof`, because the elements of a frame have classes of their own. */
function isLink(target: EventTarget): target is Element {
  return 'localName' in target && (target.localName === 'a' || target.localName === 'area');
}

/** The layout of a frame blocks the page, so larger documents are refused. */
const MAX_ELEMENTS = 50_000;

export function isTooLarge(html: string): boolean {
  let elements = 0;
  for (const _ of html.matchAll(/<[a-z]/gi)) if (++elements > MAX_ELEMENTS) return true;
  return /<use[\s/>]/i.test(html) && hasTooManyCopies(html);
}

/**
 * In an SVG, a `use` element copies another element, which can itself contain `use` elements. So a few lines can create
 * millions of elements.
 */
function hasTooManyCopies(html: string): boolean {
  // Parses the document without a window, so that it loads nothing and its `use` elements make no copies.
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
