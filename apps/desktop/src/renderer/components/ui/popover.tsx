/*
 * Styles Radix's popover and renders its content in a portal, so that a clipping parent does not
 * cut it off.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useQuietReturn } from '@zorva-agent/ui/ui/use-quiet-return.ts';
import { Popover as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { styled } from './styled.tsx';

export const Popover = Primitive.Root;
export const PopoverTrigger = styled(Primitive.Trigger, 'popover-trigger');
export const PopoverAnchor = styled(Primitive.Anchor, 'popover-anchor');

/**
 * Callers can override the offsets, but what `useQuietReturn` returns is spread last and wins. It
 * is given the caller's props for that reason.
 */
export function PopoverContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="popover-content"
        sideOffset={4}
        collisionPadding={20}
        className={cn('popover-styled z-dropdown w-72 p-4 outline-hidden', className)}
        {...props}
        {...useQuietReturn(props)}
      />
    </Primitive.Portal>
  );
}
