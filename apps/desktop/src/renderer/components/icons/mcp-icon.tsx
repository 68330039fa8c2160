/*
 * Draws the MCP symbol in its own coordinates; at the default 24 pixels, the 12 units of stroke
 * become about 1.7 pixels.
 */
import { Glyph, type GlyphProps } from './glyph.tsx';

export function McpIcon(props: GlyphProps) {
  return (
    <Glyph viewBox="18 22 150 170" strokeWidth={12} {...props}>
      <path d="M26 100 90 36a24 24 0 0 1 34 34l-48 48" />
      <path d="M124 70a24 24 0 0 1 34 34l-58 58 18 20" />
      <path d="m107 53-48 48a24 24 0 0 0 34 34l48-48" />
    </Glyph>
  );
}
