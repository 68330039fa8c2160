import { LinkifyIt } from 'linkify-it';
import { decodeTarget } from '../lib/decode-target.ts';
import { classifyFile, isKnownFile, PREVIEWABLE_EXTENSION_PATTERN } from '../lib/file-kinds.ts';

export interface DetectedLink {
  type: 'url' | 'email' | 'file';
  text: string;
  url: string;
  start: number;
  end: number;
}

/** Japanese has no blanks: its punctuation and its letters bound a path. */
const JAPANESE = '\\u3000-\\u30FF\\u4E00-\\u9FFF\\uFF01-\\uFF9F';

const FILE_PATH_PATTERN = new RegExp(
  `(?<=^|[\\s([{<*${JAPANESE}])[~.]?/[\\w./@-]{1,1000}\\.(?:${PREVIEWABLE_EXTENSION_PATTERN})(?=$|[\\s)\\]}.,:;!?>*${JAPANESE}])`,
  'gi',
);

/** Where an address and a Japanese sentence meet. */
const SENTENCE_EDGE =
  /(?<=[a-z\d])(?=[\u3040-\u30FF])|(?<=[\u3000-\u30FF\u4E00-\u9FFF\uFF01-\uFF9F])(?=https?:|www\.)|(?=[、。「」（）])|(?<=[、。「」（）])/i;

let finder: LinkifyIt | undefined;

/** The addresses and file paths of a plain text, in their order. */
export function detectLinks(text: string): DetectedLink[] {
  if (!/[.:@]/.test(text)) return [];
  const links: DetectedLink[] = [];
  // An address comes before a path that begins at the same place.
  for (const link of [...findAddresses(text), ...findPaths(text)].sort((a, b) => a.start - b.start)) {
    if (link.start >= (links.at(-1)?.end ?? 0)) links.push(link);
  }
  return links;
}

/** The file that a link's target names, if it is of a known kind: the link's words may promise anything. */
export function filePathOf(target: string): string | undefined {
  // Agents point at a line as "a.ts:12" or "a.ts#L12".
  const path = decodeTarget(target.replace(/#.*/, '')).replace(/(:\d+){1,2}$/, '');
  const isAddress = /^([a-z][a-z\d+.-]+:|[/\\]{2})/i.test(path);
  return !isAddress && isKnownFile(path) ? path : undefined;
}

function findAddresses(text: string): DetectedLink[] {
  finder ??= new LinkifyIt({ fuzzyLink: true });
  const links: DetectedLink[] = [];
  let offset = 0;
  for (const piece of text.split(SENTENCE_EDGE)) {
    for (const { schema, raw, url, index, lastIndex } of finder.match(piece) ?? []) {
      // "py", "md" and "sh" are also the domains of countries.
      if (schema === '' && classifyFile(raw.replace(/[/:#?].*/, '')).canPreview) continue;
      links.push({
        type: schema === 'mailto:' ? 'email' : 'url',
        text: raw,
        url,
        start: offset + index,
        end: offset + lastIndex,
      });
    }
    offset += piece.length;
  }
  return links;
}

function findPaths(text: string): DetectedLink[] {
  return Array.from(text.matchAll(FILE_PATH_PATTERN), ({ 0: path, index }) => ({
    type: 'file',
    text: path,
    url: path,
    start: index,
    end: index + path.length,
  }));
}
