import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps, ElementType } from 'react';

/** Creates a component from an element, with a `data-slot` and class names. The caller's class names win over these. */
export function styled<Base extends ElementType>(base: Base, slot: string, classes?: string | string[]) {
  const Element: ElementType = base;
  function Part({ className, ...props }: ComponentProps<Base>) {
    return <Element data-slot={slot} className={cn(classes, className)} {...props} />;
  }
  Part.displayName = slot;
  return Part;
}
