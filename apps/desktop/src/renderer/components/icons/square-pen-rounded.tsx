/*
 * Draws a pen over an open square and hands its props on to Glyph.
 */
import { Glyph, type GlyphProps } from './glyph.tsx';

export function SquarePenRounded(props: GlyphProps) {
  return (
    <Glyph {...props}>
      <path d="M12 3H7a4 4 0 0 0-4 4v10a4 4 0 0 0 4 4h10a4 4 0 0 0 4-4v-5" />
      <path d="M18 3a2.1 2.1 0 0 1 3 3l-8 8-4 1 1-4z" />
    </Glyph>
  );
}
