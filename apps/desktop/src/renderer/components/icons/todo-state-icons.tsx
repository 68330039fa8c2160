/*
 * Draws small state icons as shapes inside Glyph, which receives the caller's props. The shapes
 * share three sets of attributes: a common centre, a solid fill without an outline, and a stroke
 * that seems to cut into a solid shape.
 */
import { Glyph, type GlyphProps } from './glyph.tsx';

const centre = { cx: 12, cy: 12 };
const filled = { fill: 'currentColor', stroke: 'none' };
/** A mark in the background colour, which looks like a hole in a filled shape. */
const hole = { stroke: 'var(--background, white)', strokeWidth: 2 };

/**
 * The outline is about 56.5 units long and one dash with its gap takes 7, which gives about 8
 * dashes.
 */
export function CircleDashed(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <circle {...centre} r={9} strokeDasharray="4 3" />
    </Glyph>
  );
}

/**
 * The narrower strokeWidth must come after the spread of `hole`, or the 2 from there would win.
 */
export function CalendarClock(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <rect x={3} y={4} width={14} height={16} rx={2} />
      <path d="M7 2v4m6-4v4M3 9h14" />
      <circle cx={18} cy={18} r={4} {...filled} />
      <path d="M18 16v2l1.5 1" {...hole} strokeWidth={1.5} />
    </Glyph>
  );
}

export function CircleEye(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <circle {...centre} r={9} />
      <circle {...centre} r={3} {...filled} />
    </Glyph>
  );
}

/**
 * The arc runs from the top to the bottom through the left side, so the left half is filled.
 */
export function CircleProgress(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <circle {...centre} r={9} />
      <path d="M12 3a9 9 0 0 0 0 18z" {...filled} />
    </Glyph>
  );
}

/**
 * The tick must follow the circle, because SVG paints later shapes over earlier ones.
 */
export function CircleCheckFilled(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <circle {...centre} r={10} {...filled} />
      <path d="m8 12 3 3 5-6" {...hole} />
    </Glyph>
  );
}

export function CircleXFilled(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <circle {...centre} r={10} {...filled} />
      <path d="m9 9 6 6m0-6-6 6" {...hole} />
    </Glyph>
  );
}

export function FilterLines(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M4 6h16M6 12h12M9 18h6" />
    </Glyph>
  );
}
