/**
 * Characters that are invisible or change the order of the characters beside them. Excludes tabs and line feeds. The
 * format characters U+FFF9 to U+FFFB are named here because Unicode does not count them as ignorable. Other format
 * characters that it does not count are visible, such as the frame around the number of a verse in Arabic.
 */
const INVISIBLE = String.raw`(?![\t\n])[\p{Cc}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\uFFF9-\uFFFB]`;

/** Scripts in which an invisible character can choose the form of the letter beside it. */
const SHAPED = `[${[
  'Arab',
  'Syrc',
  'Nkoo',
  'Mong',
  'Deva',
  'Beng',
  'Guru',
  'Gujr',
  'Orya',
  'Taml',
  'Telu',
  'Knda',
  'Mlym',
  'Sinh',
  'Khmr',
  'Mymr',
  'Tibt',
]
  .map((script) => String.raw`\p{Script_Extensions=${script}}`)
  .join('')}]`;

/** Invisible characters that are part of the writing, because they change how the character beside them looks. */
const PART_OF_WRITING = [
  String.raw`(?<=${SHAPED})[\u200C\u200D]`,
  String.raw`[\u200C\u200D](?=${SHAPED})`,
  String.raw`(?<=[\p{Ideographic}\p{Script_Extensions=Mong}\p{Script_Extensions=Mymr}])\p{Variation_Selector}`,
  String.raw`(?<=[\d#*\p{Extended_Pictographic}])[\uFE0E\uFE0F]`,
  String.raw`(?<=[\uFE0F\p{Emoji_Modifier}\p{Extended_Pictographic}])\u200D(?=\p{Extended_Pictographic})`,
  // The flags of England, Scotland and Wales are a black flag with a few invisible letters.
  String.raw`(?<=\u{1F3F4}[\u{E0061}-\u{E007A}]{0,5})[\u{E0061}-\u{E007A}\u{E007F}]`,
].join('|');

const HIDDEN = `(?!${PART_OF_WRITING})${INVISIBLE}`;
const BETWEEN_TEXTS = new RegExp(`(${HIDDEN})`, 'u');
const EACH_HIDDEN = new RegExp(HIDDEN, 'gu');

/** Splits the text around its hidden characters. In the returned list, the hidden characters have the odd indexes. */
export function splitAtHidden(text: string): string[] {
  return text.split(BETWEEN_TEXTS);
}

export function markOf(character: string): string {
  return `U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;
}

/** Removes the hidden characters. Use it for a text from somebody else that the user may send as their own. */
export function withoutHidden(text: string): string {
  return text.replace(EACH_HIDDEN, '');
}
