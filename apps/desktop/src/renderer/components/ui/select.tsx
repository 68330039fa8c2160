/*
 * Builds a styled dropdown select on the Radix primitives. Radix keeps the open state and the
 * chosen value in the root and shares them through context, so the other parts need a `Select`
 * around them. The parts styled here add class names, arrows and a check mark. Caller props are
 * spread after the defaults and can replace them, but `className` is taken out first and merged.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { menuClasses } from '@zorva-agent/ui/ui/menu-classes.ts';
import { Check, ChevronDown, ChevronUp } from 'lucide-react';
import { Select as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { styled } from './styled.tsx';

export const Select = Primitive.Root;
export const SelectGroup = Primitive.Group;
export const SelectValue = Primitive.Value;
/**
 * Radix requires a `SelectGroup` around a label, because the label gives that group its accessible
 * name.
 */
export const SelectLabel = styled(Primitive.Label, 'select-label', 'px-2 py-1.5 text-sm font-semibold');
export const SelectSeparator = styled(Primitive.Separator, 'select-separator', menuClasses.separator);

const SelectScrollUpButton = styled(Primitive.ScrollUpButton, 'select-scroll-up-button', 'flex justify-center py-1');
const SelectScrollDownButton = styled(
  Primitive.ScrollDownButton,
  'select-scroll-down-button',
  'flex justify-center py-1',
);

export function SelectTrigger({ className, children, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      data-slot="select-trigger"
      className={cn(
        'flex h-9 w-full items-center justify-between gap-2 rounded-md border border-foreground/15 px-3 text-sm select-none',
        'ring-foreground/30 outline-hidden focus:ring-1 disabled:cursor-not-allowed disabled:opacity-50',
        'data-placeholder:text-muted-foreground data-[state=open]:ring-1 [&>span]:truncate',
        className,
      )}
      {...props}
    >
      {children}
      <ChevronDown className="size-4 shrink-0 opacity-50" />
    </Primitive.Trigger>
  );
}

export function SelectContent({
  position = 'popper',
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  // In `popper` mode, the list is at least as wide as the trigger and stays within the free space:
  // with 300px free, the height limit is 300px instead of 24rem (384px).
  return (
    <Primitive.Portal>
      <Primitive.Content
        data-slot="select-content"
        position={position}
        sideOffset={4}
        className={cn(
          'popover-styled relative z-dropdown max-h-96 min-w-32 overflow-hidden outline-hidden',
          position === 'popper' &&
            'max-h-[min(24rem,var(--radix-popper-available-height))] min-w-[max(8rem,var(--radix-popper-anchor-width))]',
          className,
        )}
        {...props}
      >
        <SelectScrollUpButton>
          <ChevronUp className="size-4" />
        </SelectScrollUpButton>
        <Primitive.Viewport className="p-1">{children}</Primitive.Viewport>
        <SelectScrollDownButton>
          <ChevronDown className="size-4" />
        </SelectScrollDownButton>
      </Primitive.Content>
    </Primitive.Portal>
  );
}

export function SelectItem({ className, children, ...props }: ComponentProps<typeof Primitive.Item>) {
  // Radix shows the content of `ItemText` in `SelectValue` once the item is chosen, so the check
  // mark stays outside it. `pr-8` reserves 2rem, of which the mark and its offset use 1.5rem.
  return (
    <Primitive.Item data-slot="select-item" className={cn(menuClasses.item, 'pr-8', className)} {...props}>
      <Primitive.ItemText>{children}</Primitive.ItemText>
      <Primitive.ItemIndicator className="absolute right-2">
        <Check className="size-4" />
      </Primitive.ItemIndicator>
    </Primitive.Item>
  );
}
