/*
 * Renders a labelled group of buttons; the parent holds the choice and tells each button whether
 * it is chosen.
 */
import type { ComponentProps, ReactNode } from 'react';

/** A row of buttons, one of which is chosen. */
export function Segments({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div role="group" aria-label={label} className="flex w-fit gap-0.5 rounded-[8px] bg-foreground/5 p-0.5">
      {children}
    </div>
  );
}

/**
 * The caller's attributes can replace `type` and `aria-pressed`, but a `className` is overridden,
 * since it comes after the spread.
 */
export function Segment({ isChosen, ...button }: ComponentProps<'button'> & { isChosen: boolean }) {
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      {...button}
      className="focus-ring flex h-6 items-center gap-1.5 rounded-[6px] px-2 text-xs text-muted-foreground hover:text-foreground aria-pressed:bg-background aria-pressed:text-foreground aria-pressed:shadow-minimal"
    />
  );
}
