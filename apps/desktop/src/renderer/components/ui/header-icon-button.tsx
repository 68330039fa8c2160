/*
 * Renders a small square icon button and, if it has a tooltip, wraps it in a `Hint` with the same
 * text.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import type { ComponentProps, ReactNode } from 'react';

interface HeaderIconButtonProps extends ComponentProps<'button'> {
  icon: ReactNode;
  /** Also the button's name for a screen reader. */
  tooltip?: string;
}

export function HeaderIconButton({ icon, tooltip, className, ...props }: HeaderIconButtonProps) {
  // The props come after `aria-label`, so a caller's own label wins over the tooltip. An empty
  // tooltip counts as none and sets no label.
  const button = (
    <button
      type="button"
      aria-label={tooltip || undefined}
      className={cn(
        'focus-ring inline-flex size-7 shrink-0 items-center justify-center rounded-md text-muted-foreground transition-colors',
        'hover:bg-foreground/5 hover:text-foreground disabled:pointer-events-none disabled:opacity-50',
        'aria-expanded:bg-foreground/5 aria-expanded:text-foreground',
        className,
      )}
      {...props}
    >
      {icon}
    </button>
  );
  return tooltip ? <Hint label={tooltip}>{button}</Hint> : button;
}
