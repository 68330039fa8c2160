/** If more characters than this follow an opening mark, the mark was probably meant as plain text. */
const MAX_HELD_BACK = 300;
/** Longer lines are shown as they are, because the search for pairs of marks takes much longer in them. */
const MAX_LINE = 5000;
const FENCE = /^[ \t>]*(?:`{3}|~{3})/gm;
const TABLE_ROW = /^[ \t>]*\|/;
/** The first line of a table, at the end of a text. It is a paragraph until the line below it has arrived. */
const TABLE_HEADER = /(?<!^[ \t>]*\|.*\n)^[ \t>]*\|.*\n$(?![^])/m;
/** A line that has only marks so far. For example, a single "-" would turn the line above it into a heading. */
const ONLY_MARKS = /^[ \t>]*(?:[-=+*_#~`]+|\d+[.)]?)?[ \t]*$/;
/** Code, emphasis, links, images and tags that are complete, and asterisks that stand alone, as in "3 * 4". */
const COMPLETE =
  /`[^`]+`|(\*+)[^\s*](?:[^*]*[^\s*])?\1|!?\[[^\]]*\](?:\([^)]*\)|(?=\s*[^\s(]))|<[^>]*>|(?<!\S)\*(?=\s)/g;
const OPENING = /[`*]|!?\[|!$|<(?=[a-z/!]|$)/;

/**
 * Returns an arriving text without unfinished markup at its end, such as "[the guide](https:". Readers would see these
 * characters for a moment, and then the lines would break anew. Rows of a table are added whole, because each new word
 * in a cell can change the width of all columns.
 */
export function withoutUnfinishedMarkup(text: string): string {
  const lineStart = text.lastIndexOf('\n') + 1;
  const line = text.slice(lineStart);
  const finished = text.slice(0, lineStart);
  const isCode = (finished.match(FENCE)?.length ?? 0) % 2 === 1;
  if (isCode) return ONLY_MARKS.test(line) ? finished : text;

  const shown = line.slice(0, findUnfinished(line));
  return ONLY_MARKS.test(shown) ? finished.replace(TABLE_HEADER, '') : finished + shown;
}

/** Returns the position at which the unfinished part of the line begins. */
function findUnfinished(line: string): number {
  if (line.length > MAX_LINE) return line.length;
  const start =
    TABLE_ROW.test(line) || line.search(FENCE) === 0
      ? 0
      : line.replace(COMPLETE, (found) => ' '.repeat(found.length)).search(OPENING);
  return start < 0 || line.length - start > MAX_HELD_BACK ? line.length : start;
}
