/*
 * Reuses the frame and divider of `PanelRightRounded` and adds a chevron that points right as its
 * child.
 */
import type { GlyphProps } from './glyph.tsx';
import { PanelRightRounded } from './panel-right-rounded.tsx';

export function PanelLeftRounded(props: GlyphProps) {
  return (
    <PanelRightRounded {...props}>
      <path d="m8.5 10 2 2-2 2" />
    </PanelRightRounded>
  );
}
