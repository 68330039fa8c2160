/** Characters that are invisible or change how the characters beside them are shown. Excludes tabs and line feeds. */
const HIDDEN = String.raw`(?![\t\n])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]`;

/**
 * Hidden characters that are part of an ideograph or emoji, because they select its form or join several emoji into
 * one. `withoutHidden` keeps them.
 */
const IN_A_CHARACTER = [
  String.raw`(?<=\p{Ideographic})\p{Variation_Selector}`,
  String.raw`(?<=[\d#*\p{Extended_Pictographic}])\uFE0F`,
  String.raw`(?<=[\uFE0F\p{Emoji_Modifier}\p{Extended_Pictographic}])\u200D(?=\p{Extended_Pictographic})`,
].join('|');

const BETWEEN_TEXTS = new RegExp(`(${HIDDEN})`, 'u');
const ALONE = new RegExp(`(?!${IN_A_CHARACTER})${HIDDEN}`, 'gu');

/** Splits the text around its hidden characters. In the returned list, the hidden characters have the odd indexes. */
export function splitAtHidden(text: string): string[] {
  return text.split(BETWEEN_TEXTS);
}

export function markOf(character: string): string {
  return `U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;
}

/** Removes the hidden characters. Use it for a text from somebody else that the user may send as their own. */
export function withoutHidden(text: string): string {
  return text.replace(ALONE, '');
}
