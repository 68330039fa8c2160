import type { ComponentProps } from 'react';

export type GlyphProps = ComponentProps<'svg'>;

/**
 * A line drawing of the same size as those in the icon library. Screen readers ignore it, so the control around it
 * needs a name.
 */
export function Glyph(props: GlyphProps) {
  return (
    <svg
      aria-hidden
      width={24}
      height={24}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      {...props}
    />
  );
}
