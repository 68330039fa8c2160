/*
 * Draws a one-pixel line, horizontal by default, which is marked as decorative so that screen
 * readers do not announce it.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Separator as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';

export function Separator({ orientation = 'horizontal', className, ...props }: ComponentProps<typeof Primitive.Root>) {
  // The full height of a vertical line is relative to its parent.
  const size = orientation === 'horizontal' ? 'h-px w-full' : 'h-full w-px';
  return (
    <Primitive.Root
      data-slot="separator"
      decorative
      orientation={orientation}
      className={cn('shrink-0 bg-border', size, className)}
      {...props}
    />
  );
}
