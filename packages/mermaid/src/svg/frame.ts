import type { Size } from '../layout/geometry.ts';
import { type Child, element } from './element.ts';

/** CSS colours. With references such as `var(--background)`, a diagram follows the page's theme automatically. */
export interface FrameOptions {
  bg?: string;
  fg?: string;
  line?: string;
  accent?: string;
  muted?: string;
  surface?: string;
  border?: string;
  font?: string;
  transparent?: boolean;
}

export interface Drawing extends Size {
  content: Child[];
}

export const DEFAULT_DIAGRAM_COLORS = { bg: '#FFFFFF', fg: '#27272A' };

const JAPANESE_FONTS = "'Hiragino Sans', 'Yu Gothic UI', Meiryo, 'Noto Sans CJK JP', 'Noto Sans JP Variable'";
export const MONO_FONT_STACK = `'JetBrains Mono Variable', 'JetBrains Mono', ui-monospace, ${JAPANESE_FONTS}, monospace`;

/**
 * The colours that are mixed from the foreground and the background. The number is the percentage of the foreground. If
 * the named option is set, its colour is used instead.
 */
const COLOR_MIX: [name: string, percent: number, option?: 'line' | 'accent' | 'muted' | 'surface' | 'border'][] = [
  ['text', 100],
  ['text-sec', 60, 'muted'],
  ['text-muted', 40, 'muted'],
  ['text-faint', 25],
  ['line', 50, 'line'],
  ['arrow', 85, 'accent'],
  ['node-fill', 3, 'surface'],
  ['node-stroke', 20, 'border'],
  ['group-fill', 0],
  ['group-hdr', 5],
  ['inner-stroke', 12],
  ['key-badge', 10],
];

/** The SVG has no style sheet and no ids, so that several diagrams on a page do not affect each other or the page. */
export function frame({ width, height, content }: Drawing, options: FrameOptions): string {
  const { bg = DEFAULT_DIAGRAM_COLORS.bg, fg = DEFAULT_DIAGRAM_COLORS.fg, font = 'Inter Variable' } = options;
  const mix = (percent: number) => `color-mix(in srgb, var(--fg) ${percent}%, var(--bg))`;
  const style = [
    // Leaves out a property such as `--bg: var(--bg)`, which would have no value because it refers to itself. The
    // diagram then inherits the value of the page.
    ...Object.entries({ bg, fg }).flatMap(([name, color]) => (color === `var(--${name})` ? [] : `--${name}:${color}`)),
    ...COLOR_MIX.map(([name, percent, option]) => `--_${name}:${(option && options[option]) || mix(percent)}`),
    `font-family:'${font}', ${JAPANESE_FONTS}, system-ui, sans-serif`,
    // Disables ligatures, because they would show "->" as an arrow. Uses exact letter widths, because rounded widths
    // would make the letters jump while the user zooms.
    'font-variant-ligatures:none;text-rendering:geometricPrecision',
    ...(options.transparent ? [] : ['background:var(--bg)']),
  ].join(';');
  return element(
    'svg',
    { xmlns: 'http://www.w3.org/2000/svg', viewBox: `0 0 ${width} ${height}`, width, height, style },
    // Moves the drawing by half a pixel, because a line of one pixel is only sharp in the middle of a pixel.
    element('g', { transform: 'translate(0.5 0.5)' }, ...content),
  ).svg;
}
