/*
 * Renders a small label in one of several colour variants, with the class list exported for use on
 * other elements.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { cva, type VariantProps } from 'class-variance-authority';
import type { ComponentProps } from 'react';

export const badgeVariants = cva(
  'focus-ring inline-flex items-center rounded-md border px-2.5 py-0.5 text-xs font-semibold transition-colors',
  {
    variants: {
      variant: {
        default: 'border-transparent bg-foreground text-background hover:bg-foreground/80',
        secondary: 'border-transparent bg-foreground/5 text-foreground hover:bg-foreground/10',
        destructive: 'border-transparent bg-destructive text-background hover:bg-destructive/80',
        outline: 'text-foreground',
      },
    },
    defaultVariants: { variant: 'default' },
  },
);

export type BadgeProps = ComponentProps<'div'> & VariantProps<typeof badgeVariants>;

/**
 * An undefined variant gives the default look, while null leaves out the variant's classes
 * altogether. The className is joined after the variant's classes, and the other props go to the
 * div.
 */
export function Badge({ variant, className, ...props }: BadgeProps) {
  return <div data-slot="badge" className={cn(badgeVariants({ variant }), className)} {...props} />;
}
