/*
 * Defines the button look as a table of variants and sizes, and a component that applies it to a
 * native button or to its own child. The table is exported so that other controls can look like
 * buttons without this component, as the calendar's month arrows do.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { cva, type VariantProps } from 'class-variance-authority';
import { Slot } from 'radix-ui';
import type { ComponentProps } from 'react';

/**
 * The icon size is wrapped in :where, which has no specificity, so a size class on the icon itself
 * wins.
 */
export const buttonVariants = cva(
  [
    'inline-flex items-center justify-center gap-2 rounded-md text-sm font-medium whitespace-nowrap select-none',
    'focus-ring transition-colors disabled:pointer-events-none disabled:opacity-50',
    '[&_svg]:pointer-events-none [&_svg]:shrink-0 [:where(&_svg)]:size-4',
  ],
  {
    variants: {
      variant: {
        default:
          'bg-foreground text-background ring-offset-background hover:bg-foreground/90 focus-visible:ring-offset-2',
        destructive:
          'bg-destructive text-background ring-offset-background hover:bg-destructive/90 focus-visible:ring-offset-2',
        outline: 'border border-foreground/15 bg-background hover:bg-foreground/3 scenic:not-hover:bg-transparent',
        secondary: 'bg-foreground/5 text-foreground hover:bg-foreground/10',
        ghost: 'hover:bg-foreground/3',
        link: 'text-foreground underline-offset-4 hover:underline',
      },
      size: { default: 'h-9 px-4 py-2', sm: 'h-8 px-3 text-xs', lg: 'h-10 px-8', icon: 'size-9' },
    },
    defaultVariants: { variant: 'default', size: 'default' },
  },
);

export type ButtonProps = ComponentProps<'button'> & VariantProps<typeof buttonVariants> & { asChild?: boolean };

export function Button({ variant, size, asChild, className, ...props }: ButtonProps) {
  // With asChild, Slot renders no button but merges the props and classes into the child, for
  // example a link. It expects a single child element. A native button gets no default type here,
  // so inside a form it submits unless the caller passes another type.
  const Element = asChild ? Slot.Root : 'button';
  return <Element data-slot="button" className={cn(buttonVariants({ variant, size }), className)} {...props} />;
}
