/*
 * Wraps content in Radix's scroll area with a thin styled bar in place of the native one.
 * `ScrollArea` adds only a vertical bar by itself.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ScrollArea as Primitive } from 'radix-ui';
import type { ComponentProps, Ref } from 'react';

/**
 * `className` and the other props go to the outer root, but the element that scrolls is the
 * viewport. Code that reads or sets the scroll position needs `viewportRef`.
 */
export function ScrollArea({
  viewportRef,
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Root> & { viewportRef?: Ref<HTMLDivElement> }) {
  return (
    <Primitive.Root
      type="auto"
      data-slot="scroll-area"
      className={cn('relative overflow-hidden', className)}
      {...props}
    >
      <Primitive.Viewport ref={viewportRef} data-slot="scroll-area-viewport" className="size-full rounded-[inherit]">
        {children}
      </Primitive.Viewport>
      <ScrollBar />
      <Primitive.Corner />
    </Primitive.Root>
  );
}

/**
 * Must be rendered inside the primitive's root, whose context it reads.
 */
export function ScrollBar({
  orientation = 'vertical',
  className,
  ...props
}: ComponentProps<typeof Primitive.Scrollbar>) {
  return (
    <Primitive.Scrollbar
      data-slot="scroll-bar"
      orientation={orientation}
      className={cn(
        'z-sticky flex touch-none p-0.5 select-none',
        orientation === 'vertical' ? 'h-full w-2.5' : 'h-2.5 flex-col',
        className,
      )}
      {...props}
    >
      <Primitive.Thumb className="relative flex-1 rounded-full bg-foreground/15 transition-colors hover:bg-foreground/30" />
    </Primitive.Scrollbar>
  );
}
