/*
 * Draws an on/off switch whose colours and thumb position follow the `data-state` that Radix sets
 * on both elements.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Switch as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';

export function Switch({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  // The checked thumb moves by its own width less 2px, so 16 - 2 = 14px. This is exactly the free
  // space: the 32px track minus 2px of border and the 16px thumb.
  return (
    <Primitive.Root
      data-slot="switch"
      className={cn(
        'peer focus-ring inline-flex h-[1.15rem] w-8 shrink-0 items-center rounded-full border border-transparent ring-offset-background transition-colors focus-visible:ring-offset-1',
        'disabled:cursor-not-allowed disabled:opacity-50',
        'data-[state=checked]:bg-foreground data-[state=unchecked]:bg-foreground/15 dark:data-[state=unchecked]:bg-foreground/12',
        className,
      )}
      {...props}
    >
      <Primitive.Thumb
        data-slot="switch-thumb"
        className="size-4 rounded-full bg-background-solid transition-transform data-[state=checked]:translate-x-[calc(100%-2px)] dark:data-[state=unchecked]:bg-foreground"
      />
    </Primitive.Root>
  );
}
