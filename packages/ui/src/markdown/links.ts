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
 * What may come before a path. Japanese has no spaces, so a path can directly follow a particle: "設定は/etc/a.json".
 * After other letters, the slash belongs to a relative path, which is not linked: "仕事/memo.md".
 */
const PATH_START = '(?:^|[\\s\\p{Ps}<、。，：；！？・]|[はをへ]|[^ぁ-ん][がにのとやもで])\\*{0,3}';

/** Matches a path, which may contain Japanese. The path ends where Japanese text follows a known file extension. */
const PATH_PATTERN = new RegExp(
  `(?<=${PATH_START})[~.]?/(?:(?!(?<=${ENDING})[${JAPANESE}])[\\p{L}\\p{M}\\p{N}_./@・-])+`,
  'giu',
);
/**
 * Matches a path up to its file extension, without the full stop of a sentence. Rejects paths in which a Latin letter
 * follows hiragana, such as "~/shopのREADME.md". This text can also mean the file README.md of the folder ~/shop.
 */
const WHOLE_PATH = new RegExp(`^(?!.*[ぁ-ん][a-z]).*${ENDING}(?=\\.*$)`, 'iu');
const PATH_END = new RegExp(`^[\\s)\\]}.,:;!?>*${JAPANESE}]?$`);

/**
 * Matches the position between an address and Japanese text. For example, "詳細はhttps://a.testを見る" has one before "https"
 * and one after "test".
 */
const SENTENCE_EDGE =
  /(?<=[a-z\d])(?=[\u3040-\u30FF])|(?<=[\u3000-\u30FF\u4E00-\u9FFF\uFF01-\uFF9F])(?=https?:|www\.)|(?=[、。「」（）])|(?<=[、。「」（）])/i;

let finder: LinkifyIt | undefined;

/** Finds the addresses and file paths in a plain text, in order. */
export function detectLinks(text: string): DetectedLink[] {
  if (!/[.:@]/.test(text)) return [];
  const links: DetectedLink[] = [];
  // If an address and a path begin at the same place, the address comes first and is kept.
  for (const link of [...findAddresses(text), ...findPaths(text)].sort((a, b) => a.start - b.start)) {
    if (link.start >= (links.at(-1)?.end ?? 0)) links.push(link);
  }
  return links;
}

/**
 * Returns the file or folder that a link's target names. Returns undefined for a web address, even for one without
 * "https://", such as "example.com/a".
 */
export function filePathOf(target: string): string | undefined {
  // Removes the line number that agents often add, as in "a.ts:12" or "a.ts#L12".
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
      // Names such as "run.sh" are files, although "sh" is also a top-level domain.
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

/** Finds only whole paths, because a part of a path may name another file. */
function findPaths(text: string): DetectedLink[] {
  const links: DetectedLink[] = [];
  for (const { 0: found, index: start } of text.matchAll(PATH_PATTERN)) {
    const path = WHOLE_PATH.exec(found)?.[0];
    if (path && PATH_END.test(text.charAt(start + found.length)))
      links.push({ type: 'file', text: path, url: path, start, end: start + path.length });
  }
  return links;
}
