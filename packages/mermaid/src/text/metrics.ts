import type { Size } from '../layout/geometry.ts';

// Text widths are estimated from tables, because the layout runs without a document and before the fonts are loaded.

export interface Font {
  size: number;
  weight: number;
}

export const FONTS = {
  nodeLabel: { size: 13, weight: 500 },
  edgeLabel: { size: 11, weight: 400 },
  groupHeader: { size: 12, weight: 600 },
  boxName: { size: 13, weight: 700 },
  blockHeader: { size: 11, weight: 600 },
  annotation: { size: 10, weight: 500 },
  member: { size: 11, weight: 400 },
  key: { size: 9, weight: 600 },
} satisfies Record<string, Font>;

export const LINE_HEIGHT_RATIO = 1.3;

const TAG_NAMES = 'b|strong|i|em|u|s|del';
const inAnyCase = (pattern: string) => pattern.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`);
/**
 * Matches a type parameter, such as the "<B>" in "Promise<B>", so that it is not mistaken for a formatting tag. A type
 * parameter is a single capital letter directly after a name, and has no closing tag.
 */
const TYPE_PARAMETER = String.raw`(?<=\w)<[A-Z]>(?![^<]*</)`;
export const FORMATTING_TAG = new RegExp(String.raw`(?!${TYPE_PARAMETER})<(/?)(${inAnyCase(TAG_NAMES)})\s*>`, 'g');

const COMBINING_MARK = /[\u0300-\u036f]|[\u1ab0-\u1aff]|[\u1dc0-\u1dff]|[\u20d0-\u20ff]|[\ufe20-\ufe2f]/;
const WIDE =
  /[\u1100-\u115f\u2e80-\u2fdf\u3000-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff\uff00-\uff60\uffe0-\uffe6\u{20000}-\u{10ffff}]/u;
const EMOJI = /[\p{Emoji_Presentation}\p{Extended_Pictographic}]/u;
/** Dashes, arrows, circled digits and similar signs. Japanese fonts draw them as wide as Japanese letters. */
const WIDE_SIGN = /[\u2014\u2015\u2025\u2026\u203b\u2103\u2160-\u22ff\u2460-\u26ff]/;

/** Letter widths in the Inter font. A Japanese letter has the width 2. */
const WIDTH_CLASSES: [string, number][] = [
  ['Wm@%', 1.7],
  ['Mw', 1.55],
  ['ABCDGHKNOPQRSTUVXYZ', 1.28],
  ['023456789#$&+<=>~', 1.18],
  ['1-"', 0.85],
  ['rtf()[]{}/\\`', 0.68],
  [" iljI!.,:;'|", 0.5],
];
const USUAL_WIDTH = 1.08;
const ASCII_WIDTHS = new Map(WIDTH_CLASSES.flatMap(([all, width]) => Array.from(all, (one) => [one, width] as const)));

export function measureTextWidth(text: string, { size, weight }: Font): number {
  let sum = 0;
  for (const character of text) sum += getCharWidth(character);
  const factor = weight >= 600 ? 0.6 : weight >= 500 ? 0.57 : 0.54;
  return sum * size * factor + size * 0.15;
}

export function measureMultilineText(text: string, font: Font): Size {
  const lines = text.replace(FORMATTING_TAG, '').split('\n');
  const weight = /<(?:b|strong)\s*>/i.test(text) ? 700 : font.weight;
  return {
    width: lines.reduce((widest, line) => Math.max(widest, measureTextWidth(line, { ...font, weight })), 0),
    height: lines.length * font.size * LINE_HEIGHT_RATIO,
  };
}

/** The additional height of a text with several lines, compared with a single line. */
export function extraHeight(text: string, font: Font): number {
  return Math.ceil((text.split('\n').length - 1) * font.size * LINE_HEIGHT_RATIO);
}

export function estimateMonoTextWidth(text: string, { size }: Font): number {
  let sum = 0;
  for (const character of text) sum += EMOJI.test(character) ? 1.25 : getCharWidth(character) === 2 ? 1 : 0.6;
  return sum * size;
}

function getCharWidth(character: string): number {
  if (character < '\u0080') return ASCII_WIDTHS.get(character) ?? USUAL_WIDTH;
  if (COMBINING_MARK.test(character)) return 0;
  return WIDE.test(character) || EMOJI.test(character) || WIDE_SIGN.test(character) ? 2 : USUAL_WIDTH;
}
