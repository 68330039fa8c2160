export type StyleProps = Partial<Record<'fill' | 'stroke' | 'stroke-width' | 'color', string>>;

/** Only plain colours are accepted, because the browser would load the address in a `url(…)` without a click. */
const COLOR =
  /^(?:#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})|[a-z]+|(?:rgba?|hsla?|hwb|(?:ok)?l(?:ab|ch))\((?:[\d\s.,%/+-]|deg)+\))$/i;
const WIDTH = /^(?:1?\d(?:\.\d+)?|\.\d+)(?:px)?$/;

export function parseStyleProps(text: string): StyleProps {
  const style: StyleProps = {};
  for (const [piece] of text.matchAll(/(?:\([^()]*\)|[^,])+/g)) {
    const key = piece.slice(0, piece.indexOf(':')).trim();
    const value = piece.slice(piece.indexOf(':') + 1).trim();
    if (key === 'stroke-width' && WIDTH.test(value)) style[key] = value;
    if ((key === 'fill' || key === 'stroke' || key === 'color') && COLOR.test(value)) style[key] = value;
  }
  return style;
}

/**
 * Returns a readable text colour for a node that has its own fill colour. The theme's text colour does not work there,
 * because it changes between light and dark, and the fill colour does not.
 */
export function textColor({ color, fill = 'none' }: StyleProps = {}): string | undefined {
  const isOpaque = /^(?:#\w{3}|#\w{6}|(?!none|transparent)[a-z]+|\w+\([^,/]+(?:,[^,]+,[^,]+)?\))$/i.test(fill);
  return color ?? (isOpaque ? `oklch(from ${fill} clamp(0.2, (0.62 - l) * 1000, 0.98) 0 0)` : undefined);
}
