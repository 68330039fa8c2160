import type { ComponentProps } from 'react';

export type GlyphProps = ComponentProps<'svg'>;

/** A line drawing on the canvas that the icon library uses too. The control around it carries the name. */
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
