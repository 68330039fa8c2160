/*
 * Draws a rounded frame with a divider right of the centre; `children` are added to the same
 * drawing.
 */
import { Glyph, type GlyphProps } from './glyph.tsx';

export function PanelRightRounded({ children, ...props }: GlyphProps) {
  return (
    <Glyph strokeWidth={1.5} {...props}>
      <rect x={3.5} y={3.5} width={17} height={17} rx={5} />
      <path d="M15 3.5v17" />
      {children}
    </Glyph>
  );
}
