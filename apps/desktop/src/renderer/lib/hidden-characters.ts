/** Characters that are not seen, or that change how their neighbours are. Tabs and line feeds show themselves. */
const HIDDEN = String.raw`(?![\t\n])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]`;

/** Those that choose the form of an ideograph or emoji, or join emoji. */
const IN_A_CHARACTER = [
  String.raw`(?<=\p{Ideographic})\p{Variation_Selector}`,
  String.raw`(?<=[\d#*\p{Extended_Pictographic}])\uFE0F`,
  String.raw`(?<=[\uFE0F\p{Emoji_Modifier}\p{Extended_Pictographic}])\u200D(?=\p{Extended_Pictographic})`,
].join('|');

const BETWEEN_TEXTS = new RegExp(`(${HIDDEN})`, 'u');
const ALONE = new RegExp(`(?!${IN_A_CHARACTER})${HIDDEN}`, 'gu');

/** The text, with each hidden character at an odd index. */
export function splitAtHidden(text: string): string[] {
  return text.split(BETWEEN_TEXTS);
}

export function markOf(character: string): string {
  return `U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;
}

/** For a text that the user may send as their own, though somebody else may have written it. */
export function withoutHidden(text: string): string {
  return text.replace(ALONE, '');
}
