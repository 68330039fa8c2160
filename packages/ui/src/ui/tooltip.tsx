import { Tooltip as Primitive } from 'radix-ui';
import type { ComponentProps, ReactElement, ReactNode } from 'react';
import { cn } from '../lib/cn.ts';

export const Tooltip = Primitive.Root;

/** Does not open when the focus was handed back by a closed menu or by another window. */
export function TooltipTrigger({ onFocus, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      onFocus={(event) => {
        onFocus?.(event);
        if (!event.relatedTarget) event.preventDefault();
      }}
      {...props}
    />
  );
}

export function TooltipProvider(props: ComponentProps<typeof Primitive.Provider>) {
  return <Primitive.Provider delayDuration={300} disableHoverableContent {...props} />;
}

/** Dark in every appearance. */
export function TooltipContent({ className, ...props }: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        sideOffset={4}
        collisionPadding={8}
        className={cn(
          'tooltip-content dark z-tooltip max-w-sm rounded-[8px] border border-foreground/10 bg-background/80 px-2.5 py-1.5 text-xs break-words text-foreground backdrop-blur-xl backdrop-saturate-150',
          className,
        )}
        {...props}
      />
    </Primitive.Portal>
  );
}

/** An element with a tooltip. Without a `label` it is the element alone. */
export function Hint({
  label,
  children,
  ...props
}: { label: ReactNode; children: ReactElement } & ComponentProps<typeof Primitive.Content>) {
  if (!label) return children;
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent {...props}>{label}</TooltipContent>
    </Tooltip>
  );
}
