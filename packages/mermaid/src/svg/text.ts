/*
 * Turns labels into SVG text markup. A label with several lines becomes one text element with a
 * tspan for each line, and each line is cut at its formatting tags into nested tspans. All
 * positions are computed from the given point and the font size, without measuring any text.
 */
import type { Point } from '../layout/geometry.ts';
import { type Font, FORMATTING_TAG, LINE_HEIGHT_RATIO } from '../text/metrics.ts';
import { type Attributes, type Child, element, type Markup } from './element.ts';
import { MONO_FONT_STACK } from './frame.ts';

const BASELINE_SHIFT = 0.35;
/**
 * Tags with the same look share one name, so `</b>` also ends what `<strong>` began.
 */
const SAME_TAGS: Record<string, string> = { strong: 'b', em: 'i', del: 's' };

export const MONO: Attributes = { class: 'mono', 'font-family': MONO_FONT_STACK, 'text-anchor': 'start' };

/** Draws one line without formatting. It is centred on the point unless the attributes say otherwise. */
export function plainText({ x, y }: Point, font: Font, attributes: Attributes, ...children: Child[]): Markup {
  // SVG places text by its baseline, so the text is moved down to bring the middle of its letters
  // near the point. At font size 10 the shift is 3.5.
  const place = { x, y: y + font.size * BASELINE_SHIFT, 'text-anchor': 'middle' };
  // The caller's attributes come last, so they win: `MONO`, for example, replaces the centring
  // with `start`.
  return element('text', { ...place, 'font-size': font.size, 'font-weight': font.weight, ...attributes }, ...children);
}

/** Draws a label with its line breaks and formatting tags. */
export function renderMultilineText(text: string, { x, y }: Point, font: Font, attributes: Attributes): Markup {
  const lines = text.split('\n');
  const middle = y + font.size * BASELINE_SHIFT;
  const spans = lines.map((line, index) => {
    // The lines spread evenly around the middle. Three lines at font size 10 get the offsets -13,
    // 0 and 13, and a single line gets 0.
    const offset = (index - (lines.length - 1) / 2) * font.size * LINE_HEIGHT_RATIO;
    return element('tspan', { x, y: middle + offset }, ...renderInlineTspans(line));
  });
  return plainText({ x, y }, font, attributes, ...spans);
}

function renderInlineTspans(line: string): Child[] {
  // The set starts empty for each line, so a tag that is still open at a line break has no effect
  // on the next line.
  const open = new Set<string>();
  const run = (text: string): Child => {
    if (open.size === 0 || !text) return text;
    const decoration = [open.has('u') && 'underline', open.has('s') && 'line-through'].filter(Boolean).join(' ');
    const look = {
      'font-weight': open.has('b') ? 'bold' : undefined,
      'font-style': open.has('i') ? 'italic' : undefined,
      'text-decoration': decoration || undefined,
    };
    return element('tspan', look, text);
  };

  const runs: Child[] = [];
  let position = 0;
  for (const { 0: tag, 1: slash, 2: written = '', index } of line.matchAll(FORMATTING_TAG)) {
    runs.push(run(line.slice(position, index)));
    position = index + tag.length;
    const name = SAME_TAGS[written.toLowerCase()] ?? written.toLowerCase();
    if (slash) open.delete(name);
    else open.add(name);
  }
  return [...runs, run(line.slice(position))];
}
