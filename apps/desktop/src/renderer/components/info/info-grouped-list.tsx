/*
 * Shows items under coloured group headings, or one message in their place. The list and its
 * groups use the same test for items, so a group without items loses its heading, and a list with
 * only such groups shows the `empty` text if it has one.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Children, type ComponentProps, type ReactNode } from 'react';
import { styled } from '@/components/ui/styled.tsx';
import { ContentState, type ContentStateProps, partsOf } from './content-state.tsx';

const groupHeaderVariants = {
  success: 'bg-success/5 text-success-text',
  info: 'bg-info/5 text-info-text',
  warning: 'bg-destructive/5 text-destructive-text',
  muted: 'bg-foreground/5 text-muted-foreground',
};

export interface Info_GroupedListProps extends ContentStateProps {
  children: ReactNode;
  className?: string;
}

export interface Info_GroupedListGroupProps {
  label: string;
  variant: keyof typeof groupHeaderVariants;
  /**
   * Shown as given, for example "Tools (3)". It is not derived from the children.
   */
  count?: number;
  children?: ReactNode;
  className?: string;
}

export type Info_GroupedListItemProps = ComponentProps<'div'>;

export const Info_GroupedList = Object.assign(GroupedList, {
  Group,
  Item: styled('div', 'info-list-item', 'px-4 py-2.5'),
});

function GroupedList({ children, className, empty, ...state }: Info_GroupedListProps) {
  // Groups inside a fragment or another component are not found here, so the list would count as
  // empty despite their items.
  const isEmpty = !partsOf(children, Group).some(({ props }) => hasItems(props.children));
  return (
    <div className={cn('divide-y', className)}>
      <ContentState {...state} empty={isEmpty ? empty : undefined} isPart>
        {children}
      </ContentState>
    </div>
  );
}

function Group({ label, variant, count, children, className }: Info_GroupedListGroupProps) {
  if (!hasItems(children)) return null;
  return (
    <div className={className}>
      <h4
        className={cn('border-b px-4 py-2 text-xs font-semibold tracking-wide uppercase', groupHeaderVariants[variant])}
      >
        {count === undefined ? label : `${label} (${count})`}
      </h4>
      <div className="divide-y divide-border/60">{children}</div>
    </div>
  );
}

/**
 * toArray drops null, undefined and booleans, so a condition that yields false is no item. An
 * element counts even if it renders nothing.
 */
const hasItems = (children: ReactNode) => Children.toArray(children).length > 0;
