/*
 * Draws a toolbar button that names a current choice, and exports the classes that give other
 * buttons the same look. `isExpanded` and `hasSelection` together pick one of three shapes: icon
 * only, icon with a plain label, or a pill. How much text remains then depends on the width of the
 * containers `bar` and `badges`, which the surrounding toolbar has to define.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '@zorva-agent/ui/ui/tooltip.tsx';
import { ChevronDown } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { FadingText } from '@/components/ui/fading-text.tsx';

interface FreeFormInputContextBadgeProps extends ComponentProps<'button'> {
  icon: ReactNode;
  label: string;
  tooltip: ReactNode;
  /** Shows the label even if nothing is chosen. */
  isExpanded?: boolean;
  hasSelection?: boolean;
  /**
   * Has an effect only together with `isExpanded`, because the pill has no chevron.
   */
  showChevron?: boolean;
  isOpen?: boolean;
}

/**
 * The open state is styled through `aria-expanded`, so a button that sets this attribute needs no
 * extra class for it.
 */
export const TOOLBAR_BUTTON =
  'focus-ring flex h-7 items-center gap-1.5 rounded-md px-1.5 text-sm transition-colors select-none hover:bg-foreground/5 aria-expanded:bg-foreground/5 disabled:pointer-events-none disabled:opacity-50';

/** A button on the left of the composer's toolbar, with an icon and the current choice. */
export function FreeFormInputContextBadge(props: FreeFormInputContextBadgeProps) {
  const { icon, label, tooltip, isExpanded, hasSelection, showChevron, isOpen, className, ...button } = props;
  // With a selection and no expansion the badge is a pill. If it is expanded, it shows the plain
  // label, muted when nothing is chosen. With neither, only the icon is left.
  const isPill = hasSelection && !isExpanded;
  // The label is also the `aria-label`, so the button keeps its name when a narrow bar hides the
  // text. The caller's props follow `type` and `aria-label` and can override both, while
  // `className` is merged last. In a `badges` container 390px wide, expanded labels without a
  // selection disappear, and those with one stay.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <button
          type="button"
          aria-label={label}
          {...button}
          className={cn(
            TOOLBAR_BUTTON,
            'min-w-7 [&>svg]:size-4 [&>svg]:shrink-0',
            !hasSelection && 'shrink-0',
            isPill && 'mx-0.5 bg-background px-2 @max-[400px]/bar:px-1.5 shadow-minimal hover:bg-background',
            className,
          )}
        >
          {icon}
          {isExpanded && (
            <span
              className={cn(
                'flex min-w-0 items-center gap-1.5 @max-[400px]/bar:hidden',
                // If there is no space for all labels, those that only name a button's purpose are hidden.
                !hasSelection && 'text-muted-foreground @max-[395px]/badges:hidden',
              )}
            >
              <span className="max-w-[120px] truncate">{label}</span>
              {showChevron && <ChevronDown className="size-3 shrink-0 opacity-50" />}
            </span>
          )}
          {isPill && (
            <FadingText fadeWidth={20} className="max-w-[140px] @max-[400px]/bar:hidden">
              {label}
            </FadingText>
          )}
        </button>
      </TooltipTrigger>
      {!isOpen && <TooltipContent side="top">{tooltip}</TooltipContent>}
    </Tooltip>
  );
}
