/*
 * Draws a button with a fixed look, to which callers add classes, content and an icon at the end.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronDown } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';

/** A button in the row above the composer. */
export function OptionBadge(props: ComponentProps<'button'> & { endIcon?: ReactNode }) {
  // Only undefined gives the arrow, so null shows no icon. The rest goes to the button and can
  // replace its type.
  const { className, children, endIcon = <ChevronDown className="size-3 opacity-50" />, ...button } = props;
  return (
    <button
      type="button"
      {...button}
      className={cn(
        'focus-ring flex h-[30px] shrink-0 items-center gap-1.5 rounded-[8px] pr-2 pl-2.5 text-xs font-medium whitespace-nowrap transition-colors select-none',
        className,
      )}
    >
      {children}
      {endIcon}
    </button>
  );
}
