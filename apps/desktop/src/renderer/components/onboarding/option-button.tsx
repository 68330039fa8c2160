/*
 * Draws the choices of a step as wide buttons with an icon, a name and a description, plus a round
 * mark that callers can place at the right end. Neither part stores what is chosen; the caller
 * passes it in.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Check, type LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';

/**
 * Other button props, such as `onClick`, `disabled` and `aria-pressed`, reach the button. `name`
 * is the visible text here and does not become the button's attribute.
 */
interface OptionCardProps extends ComponentProps<'button'> {
  icon: LucideIcon;
  name: string;
  description: string;
  /** Gives the icon a coloured background. */
  isAccented?: boolean;
  /** Shown at the right end. */
  children?: ReactNode;
}

/** A button for one of the choices in a step. */
export function OptionButton({
  icon: Icon,
  name,
  description,
  isAccented,
  className,
  children,
  ...props
}: OptionCardProps) {
  // `aria-pressed` also controls the border of a chosen option. The type 'button' keeps a click
  // from submitting a surrounding form, unless the caller passes another type.
  return (
    <button
      type="button"
      className={cn(
        'focus-ring flex w-full items-center gap-3.5 rounded-xl border bg-background p-3.5 text-left transition-colors',
        'hover:border-foreground/20 aria-pressed:border-accent aria-pressed:shadow-minimal',
        className,
      )}
      {...props}
    >
      <span
        className={cn(
          'flex size-10 shrink-0 items-center justify-center rounded-lg transition-colors',
          isAccented ? 'bg-accent/12 text-accent-text' : 'bg-foreground/5 text-muted-foreground',
        )}
      >
        <Icon className="size-[18px]" />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block text-sm font-medium">{name}</span>
        <span className="mt-0.5 block text-xs text-muted-foreground">{description}</span>
      </span>
      {children}
    </button>
  );
}

/**
 * The circle has the same size in both states, so choosing moves nothing. It has no text for
 * screen readers, which need the state on the button itself.
 */
export function ChoiceMark({ isChosen }: { isChosen: boolean }) {
  return (
    <span
      className={cn(
        'flex size-[18px] shrink-0 items-center justify-center rounded-full border transition-colors',
        isChosen ? 'border-accent bg-accent text-background' : 'border-foreground/25',
      )}
    >
      {isChosen && <Check className="size-3" strokeWidth={3} />}
    </span>
  );
}
