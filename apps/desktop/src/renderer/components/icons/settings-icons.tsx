/*
 * Builds the icons of the settings pages from short descriptions of their outlines. `disc` and
 * `box` return closed SVG subpaths as text, and `filledIcon` joins them with handwritten ones into
 * a single path. The components are created once, when the module loads, so they stay the same
 * between renders and React does not mount them anew.
 */
import type { ComponentType } from 'react';
import type { SettingsSubpage } from '../../../shared/settings-pages.ts';

export interface IconProps {
  className?: string;
}

/** Creates an icon from one filled shape. An outline inside another one is a hole. */
function filledIcon(outlines: string[], canvas = 24): ComponentType<IconProps> {
  return ({ className }) => (
    <svg aria-hidden viewBox={`0 0 ${canvas} ${canvas}`} fill="currentColor" className={className}>
      <path fillRule="evenodd" d={outlines.join('')} />
    </svg>
  );
}

/**
 * Uses two half circles, because an SVG arc that ends where it starts draws nothing. It begins at
 * the leftmost point: `disc(12, 12, 10)` starts at 2 12, goes 20 to the right and then 20 back.
 */
const disc = (x: number, y: number, r: number) =>
  `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0z`;

/**
 * Goes clockwise from the left end of the top edge. `r` may be at most half of the shorter side,
 * or a straight part becomes negative. `box(3, 2, 18, 9, 4.5)` reaches that limit: `across` is 9
 * and `down` is 0, which gives a pill.
 */
function box(x: number, y: number, width: number, height: number, r: number): string {
  // `dx` and `dy` are only signs: `corner(-1, 1)` moves left and down by `r`.
  const corner = (dx: number, dy: number) => `a${r} ${r} 0 0 1 ${dx * r} ${dy * r}`;
  const [across, down] = [width - 2 * r, height - 2 * r];
  return `M${x + r} ${y}h${across}${corner(1, 1)}v${down}${corner(-1, 1)}h${-across}${corner(-1, -1)}v${-down}${corner(1, -1)}z`;
}

/**
 * The nested loops give six keys, three in each of the rows at y 7 and 11, above one wide key.
 * They all lie inside the first box, so they appear as holes. Two pages share this icon.
 */
const KeyboardIcon = filledIcon([
  box(1.5, 3.5, 21, 17, 3.5),
  ...[7, 11].flatMap((y) => [6, 10.5, 15].map((x) => box(x, y, 3, 2, 0.8))),
  box(6, 15, 12, 2, 1),
]);

/**
 * The `Record` type demands an icon for each settings page. The outlines of `workspace` reach to
 * 19 units, so it passes 19 as its canvas; the others use the default of 24. The strings made with
 * `map` in `ai` are one slanted ray drawn from two starting points.
 */
export const SETTINGS_ICONS: Record<SettingsSubpage, ComponentType<IconProps>> = {
  app: filledIcon([box(3, 2, 18, 9, 4.5), disc(16.5, 6.5, 2), box(3, 13, 18, 9, 4.5), disc(7.5, 17.5, 2)]),
  ai: filledIcon([
    'M12 5.5Q13 11 18.5 12 13 13 12 18.5 11 13 5.5 12 11 11 12 5.5z',
    box(11.2, 2, 1.6, 2.5, 0.8),
    box(11.2, 19.5, 1.6, 2.5, 0.8),
    box(2, 11.2, 2.5, 1.6, 0.8),
    box(19.5, 11.2, 2.5, 1.6, 0.8),
    ...['4.2 5.4', '15.8 17'].map((start) => `M${start}a.85.85 0 0 1 1.2-1.2l2.8 2.8a.85.85 0 0 1-1.2 1.2z`),
    ...['18.6 4.2', '7 15.8'].map((start) => `M${start}a.85.85 0 0 1 1.2 1.2l-2.8 2.8a.85.85 0 0 1-1.2-1.2z`),
  ]),
  appearance: filledIcon([
    'M22 12A10 10 0 1 0 12 22c3.4 0 1.6-3.2 2.4-4.8C15.6 14.8 22 17.6 22 12z',
    disc(7, 12, 1.5),
    disc(10, 7.5, 1.5),
    disc(15.5, 8, 1.5),
  ]),
  input: KeyboardIcon,
  workspace: filledIcon(
    [box(0, 4.5, 19, 14, 3), 'M5 4.5 9.5 0 14 4.5h-2.2L9.5 2.2 7.2 4.5z', box(4, 8.5, 8, 2, 1), box(4, 12.5, 4, 2, 1)],
    19,
  ),
  permissions: filledIcon([
    'm12 2 8 3v7c0 4.5-3.2 8-8 10-4.8-2-8-5.5-8-10V5z',
    'M7.7 12l1.4-1.4 1.9 1.9 4-4 1.4 1.4-5.4 5.4z',
  ]),
  labels: filledIcon([
    'M2.5 4a1.5 1.5 0 0 1 1.5-1.5h7.5l9.3 9.3a3 3 0 0 1 0 4.2L16 20.8a3 3 0 0 1-4.2 0L2.5 11.5z',
    disc(8, 8, 2),
  ]),
  shortcuts: KeyboardIcon,
  preferences: filledIcon([disc(12, 12, 10), disc(12, 9.5, 3.5), 'M6.3 17.6a7 7 0 0 1 11.4 0 8 8 0 0 1-11.4 0z']),
};
