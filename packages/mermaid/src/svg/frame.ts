import type { Size } from '../layout/geometry.ts';
import { type Child, element } from './element.ts';

/** Any CSS colours. References such as `var(--background)` make a picture that follows the page's theme by itself. */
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

/** The percentage of the foreground in each derived colour, and the option that takes its place. */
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

/** A picture has no style sheet and no ids, so any number of them can stand in a page without touching it or each other. */
export function frame({ width, height, content }: Drawing, options: FrameOptions): string {
  const { bg = DEFAULT_DIAGRAM_COLORS.bg, fg = DEFAULT_DIAGRAM_COLORS.fg, font = 'Inter Variable' } = options;
  const mix = (percent: number) => `color-mix(in srgb, var(--fg) ${percent}%, var(--bg))`;
  const style = [
    // A property that refers to itself has no value. Left out, it is inherited.
    ...Object.entries({ bg, fg }).flatMap(([name, color]) => (color === `var(--${name})` ? [] : `--${name}:${color}`)),
    ...COLOR_MIX.map(([name, percent, option]) => `--_${name}:${(option && options[option]) || mix(percent)}`),
    `font-family:'${font}', ${JAPANESE_FONTS}, system-ui, sans-serif`,
    // Ligatures would show "->" as an arrow; hinted widths would make letters jump while the picture is zoomed.
    'font-variant-ligatures:none;text-rendering:geometricPrecision',
    ...(options.transparent ? [] : ['background:var(--bg)']),
  ].join(';');
  return element(
    'svg',
    { xmlns: 'http://www.w3.org/2000/svg', viewBox: `0 0 ${width} ${height}`, width, height, style },
    // A line of one pixel is sharp when it runs through the middle of pixels.
    element('g', { transform: 'translate(0.5 0.5)' }, ...content),
  ).svg;
}
