/*
 * Searches a website for its best icon in two stages. First it probes a fixed list of usual paths,
 * and only if none returns an image does it read the start page and choose among the icons
 * declared there. The choice is probed as well, so a returned address has just answered as an
 * image. Network failures count as "not found" and do not reject.
 */
import { readBody } from '../utils/index.ts';
import { isIconUrl } from './values.ts';

const HIGH_RES_FAVICON_PATHS = [
  '/favicon.svg',
  '/apple-touch-icon.png',
  '/favicon.png',
  '/android-chrome-512x512.png',
  '/fluidicon.png',
  '/icon.svg',
];

const PROBE_LIMIT_MS = 3000;
const PAGE_SIZE_LIMIT = 5 * 1024 * 1024;

/** Returns the best icon of a website. Takes several seconds at most. */
export async function findSiteIcon(domain: string): Promise<string | null> {
  const site = `https://${domain}`;
  const usual = HIGH_RES_FAVICON_PATHS.map((path) => site + path);
  // The probes run at the same time, so six dead paths cost one time limit, not six. The list
  // order still decides, not the fastest answer.
  const exists = await Promise.all(usual.map(urlExists));
  const found = usual.find((_, index) => exists[index]);
  if (found) return found;
  const declared = pickBestFavicon(await parseFaviconsFromHtml(site));
  return declared && (await urlExists(declared)) ? declared : null;
}

/** Whether the address returns an image. */
export async function urlExists(url: string): Promise<boolean> {
  try {
    const response = await fetch(url, { method: 'HEAD', signal: AbortSignal.timeout(PROBE_LIMIT_MS) });
    // Many sites answer unknown paths with a web page and status 200, so the status alone proves
    // nothing.
    return response.ok && (response.headers.get('content-type') ?? '').startsWith('image/');
  } catch {
    return false;
  }
}

interface Favicon {
  href: string;
  sizes: string | null;
}

/** Returns the icons that the head of a website's start page lists. */
async function parseFaviconsFromHtml(site: string): Promise<Favicon[]> {
  let html: string;
  try {
    const response = await fetch(site, {
      headers: { 'User-Agent': 'Mozilla/5.0' },
      signal: AbortSignal.timeout(PROBE_LIMIT_MS),
    });
    if (!response.ok) return [];
    html = (await readBody(response, PAGE_SIZE_LIMIT)).toString();
  } catch {
    return [];
  }
  // Without a closing tag, the whole text counts as the head.
  const [head = ''] = html.split(/<\/head/i, 1);
  return [...head.matchAll(/<link\s[^<>]*>/gi)].flatMap(([tag]) => {
    // The value is a list of words: "shortcut icon" contains "icon", but "mask-icon" is a
    // different word.
    const kinds = attribute(tag, 'rel')?.toLowerCase().split(/\s+/) ?? [];
    const address = attribute(tag, 'href');
    if (!address || !URL.canParse(address, site)) return [];
    const { href } = new URL(address, site);
    const isIcon = kinds.includes('icon') || kinds.includes('apple-touch-icon');
    return isIcon && isIconUrl(href) ? [{ href, sizes: attribute(tag, 'sizes') }] : [];
  });
}

function attribute(tag: string, name: string): string | null {
  const match = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i').exec(tag);
  return match?.[1] ?? match?.[2] ?? null;
}

/** Prefers an SVG file, then the largest image of at least 128 pixels, then the first one. */
function pickBestFavicon(favicons: Favicon[]): string | null {
  // Reads only the first size, so "16x16 180x180" counts as 16. A missing size or "any" counts as
  // 0.
  const width = ({ sizes }: Favicon) => Number(/(?<!\d)(\d+)x\d+/i.exec(sizes ?? '')?.[1] ?? 0);
  const drawing = favicons.find(({ href }) => href.endsWith('.svg'));
  // The sort is stable, so of two equally wide icons the one listed first wins.
  const [largest] = favicons.filter((favicon) => width(favicon) >= 128).toSorted((a, b) => width(b) - width(a));
  return (drawing ?? largest ?? favicons[0])?.href ?? null;
}
