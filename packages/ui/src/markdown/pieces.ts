/** Shorter blocks are joined, because each piece costs the parser some time. */
const MIN_PIECE_LENGTH = 1500;
const FENCE = /^( {0,3})(`{3,}(?!.*`)|~{3,})(.*)/;
const LIST_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const HTML = /^ {0,3}<[a-z!?/]/i;
/** Matches the definition of a link or a footnote. Every part of the text can refer to it, so the text is not split. */
const DEFINITION = /^[\s>*+\-\d.)]*\[[^\]]+\]:/;

/**
 * Splits a text between its blocks, so that the pieces can be formatted one by one. If the text grows at its end, only
 * the last piece changes.
 */
export function splitIntoPieces(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  let position = 0;
  let isAfterBlank = false;
  let hasList = false;
  let fence: { mark: string; isInItem: boolean } | undefined;
  for (const line of text.split('\n')) {
    const [, indent = '', mark = '', info = ''] = FENCE.exec(line) ?? [];
    // A line without indentation ends a list item, and the code in it.
    if (fence?.isInItem && /^\S/.test(line)) fence = undefined;
    if (fence) {
      if (mark.startsWith(fence.mark) && !info.trim()) fence = undefined;
    } else {
      if (DEFINITION.test(line)) return [text];
      const startsBlock = isAfterBlank && /^\S/.test(line) && !(hasList && LIST_ITEM.test(line));
      if (startsBlock && position - start >= MIN_PIECE_LENGTH) {
        pieces.push(text.slice(start, position));
        start = position;
      }
      if (startsBlock) hasList = false;
      // An element can contain all blocks up to its closing tag.
      if (HTML.test(line)) break;
      hasList ||= LIST_ITEM.test(line);
      if (mark) fence = { mark, isInItem: hasList && indent !== '' };
    }
    isAfterBlank = !fence && !/\S/.test(line);
    position += line.length + 1;
  }
  return [...pieces, text.slice(start)];
}
