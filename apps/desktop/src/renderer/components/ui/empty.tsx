/*
 * Provides the message that stands in for a list without entries. The small styled parts can be
 * combined freely, and `EmptyList` arranges them in a fixed order: icon, title, description and
 * then optional controls.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { cva, type VariantProps } from 'class-variance-authority';
import type { ComponentProps, ReactNode } from 'react';
import { styled } from './styled.tsx';

/**
 * The large bottom padding lifts the centred content a little above the middle. CSS takes a
 * percentage padding from the container's width, not its height. `auto-phrase` lets Japanese text
 * break between phrases where the browser supports it.
 */
export const Empty = styled(
  'div',
  'empty',
  'flex min-w-0 flex-1 flex-col items-center justify-center gap-3 p-6 pb-[20%] text-center text-balance [word-break:auto-phrase]',
);
export const EmptyHeader = styled('div', 'empty-header', 'flex max-w-sm flex-col items-center gap-2');
export const EmptyTitle = styled('div', 'empty-title', 'text-sm font-medium tracking-tight');
export const EmptyDescription = styled(
  'div',
  'empty-description',
  'text-xs leading-relaxed text-muted-foreground [&_a]:underline [&_a]:underline-offset-4 [&_a:hover]:text-foreground',
);
export const EmptyContent = styled(
  'div',
  'empty-content',
  'mt-3 flex max-w-sm flex-wrap items-center justify-center gap-3 text-sm',
);

/**
 * Only the "icon" variant sets a size and a stroke. Both are in `:where()`, so classes on the icon
 * itself take priority.
 */
const emptyMediaVariants = cva(
  'mb-2 flex shrink-0 items-center justify-center [&_svg]:pointer-events-none [&_svg]:shrink-0',
  {
    variants: {
      variant: { default: '', icon: 'text-foreground-40 [:where(&_svg)]:size-10 [:where(&_svg)]:stroke-[1.5]' },
    },
  },
);

/**
 * `variant` is also written to `data-variant`, so that outside styles can select it.
 */
export function EmptyMedia({
  variant = 'default',
  className,
  ...props
}: ComponentProps<'div'> & VariantProps<typeof emptyMediaVariants>) {
  return (
    <div
      data-slot="empty-icon"
      data-variant={variant}
      className={cn(emptyMediaVariants({ variant }), className)}
      {...props}
    />
  );
}

interface EmptyListProps {
  icon?: ReactNode;
  title: string;
  description: string;
  className?: string;
  /** Controls that help the user, for example to add the first item. */
  children?: ReactNode;
}

/** Combines the parts above in the same way for all lists of the navigator. */
export function EmptyList({ icon, title, description, className, children }: EmptyListProps) {
  // The wrappers for the icon and the controls are left out when they have no content, since an
  // empty one would still add its margin and the gap beside it.
  return (
    <Empty className={className}>
      <EmptyHeader>
        {icon && <EmptyMedia variant="icon">{icon}</EmptyMedia>}
        <EmptyTitle>{title}</EmptyTitle>
        <EmptyDescription>{description}</EmptyDescription>
      </EmptyHeader>
      {children && <EmptyContent>{children}</EmptyContent>}
    </Empty>
  );
}
