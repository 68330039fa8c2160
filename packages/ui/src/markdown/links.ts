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

const JAPANESE = '\\u3000-\\u30FF\\u4E00-\\u9FFF\\uFF01-\\uFF9F';
const ENDING = `\\.(?:${PREVIEWABLE_EXTENSION_PATTERN})`;

/**
 * What may stand before a path. Japanese has no blanks, so there a particle does: "設定は/etc/a.json". Other letters
 * belong to the name of a folder: "仕事/memo.md".
 */
const PATH_START = '(?:^|[\\s\\p{Ps}<、。，：；！？・]|[はをへ]|[^ぁ-ん][がにのとやもで])\\*{0,3}';

/** A path with the sentence that follows it without a blank, up to the end of a known name. */
const PATH_PATTERN = new RegExp(
  `(?<=${PATH_START})[~.]?/(?:(?!(?<=${ENDING})[${JAPANESE}])[\\p{L}\\p{M}\\p{N}_./@・-])+`,
  'giu',
);
/** In "~/shopのREADME.md" nobody can tell the path from the sentence: there, a Latin letter follows hiragana. */
const WHOLE_PATH = new RegExp(`^(?!.*[ぁ-ん][a-z]).*${ENDING}(?=\\.*$)`, 'iu');
const PATH_END = new RegExp(`^[\\s)\\]}.,:;!?>*${JAPANESE}]?$`);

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

/** The file or folder that a link's target names. Undefined for an address, also for one without a scheme. */
export function filePathOf(target: string): string | undefined {
  // Agents point at a line as "a.ts:12" or "a.ts#L12".
  const path = decodeTarget(target.replace(/#.*/, '')).replace(/(:\d+){1,2}$/, '');
  if (/^([a-z][a-z\d+.-]+:|[/\\]{2})/i.test(path)) return undefined;
  return isKnownFile(path) || findAddresses(path)[0]?.start !== 0 ? path : undefined;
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

/** Finds whole paths only, because a part of one would be the path of another file. */
function findPaths(text: string): DetectedLink[] {
  const links: DetectedLink[] = [];
  for (const { 0: found, index: start } of text.matchAll(PATH_PATTERN)) {
    const path = WHOLE_PATH.exec(found)?.[0];
    if (path && PATH_END.test(text.charAt(start + found.length)))
      links.push({ type: 'file', text: path, url: path, start, end: start + path.length });
  }
  return links;
}
