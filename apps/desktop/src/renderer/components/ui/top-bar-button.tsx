/*
 * A small square button. Its default type keeps it from submitting a surrounding form, and
 * `isActive` gives it the hover background permanently.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps } from 'react';

export function TopBarButton({ isActive, className, ...props }: ComponentProps<'button'> & { isActive?: boolean }) {
  return (
    <button
      type="button"
      className={cn(
        'focus-ring flex size-7 items-center justify-center rounded-[6px] transition-colors duration-100',
        'hover:bg-foreground/5 disabled:pointer-events-none disabled:opacity-30',
        isActive && 'bg-foreground/5',
        className,
      )}
      {...props}
    />
  );
}
