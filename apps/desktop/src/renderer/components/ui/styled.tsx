import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps, ElementType } from 'react';

/** A part that is an element with a marker and a look. The caller's classes come last, and all else passes through. */
export function styled<Base extends ElementType>(base: Base, slot: string, classes?: string | string[]) {
  const Element: ElementType = base;
  function Part({ className, ...props }: ComponentProps<Base>) {
    return <Element data-slot={slot} className={cn(classes, className)} {...props} />;
  }
  Part.displayName = slot;
  return Part;
}
