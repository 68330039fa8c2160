import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { menuClasses, type MenuItemLook } from '@zorva-agent/ui/ui/menu-classes.ts';
import { Check, ChevronRight } from 'lucide-react';
import type { ContextMenu, DropdownMenu } from 'radix-ui';
import type { ComponentProps } from 'react';
import { styled } from './styled.tsx';

type Inset = Pick<MenuItemLook, 'inset'>;

/** The parts that a dropdown and a context menu have alike, made of either's primitives. */
export function createMenuParts(Menu: typeof DropdownMenu | typeof ContextMenu, family: string) {
  return {
    Group: styled(Menu.Group, `${family}-group`),
    RadioGroup: styled(Menu.RadioGroup, `${family}-radio-group`),
    Separator: styled(Menu.Separator, `${family}-separator`, menuClasses.separator),
    SubContent: styled(Menu.SubContent, `${family}-sub-content`, menuClasses.subContent),

    Item: ({ inset, variant = 'default', className, ...props }: ComponentProps<typeof Menu.Item> & MenuItemLook) => (
      <Menu.Item
        data-slot={`${family}-item`}
        data-inset={inset || undefined}
        data-variant={variant}
        className={cn(menuClasses.item, className)}
        {...props}
      />
    ),

    CheckboxItem: ({ className, children, ...props }: ComponentProps<typeof Menu.CheckboxItem>) => (
      <Menu.CheckboxItem
        data-slot={`${family}-checkbox-item`}
        className={cn(menuClasses.checkableItem, className)}
        {...props}
      >
        <Menu.ItemIndicator className={menuClasses.indicator}>
          <Check className="size-4" />
        </Menu.ItemIndicator>
        {children}
      </Menu.CheckboxItem>
    ),

    RadioItem: ({ className, children, ...props }: ComponentProps<typeof Menu.RadioItem>) => (
      <Menu.RadioItem
        data-slot={`${family}-radio-item`}
        className={cn(menuClasses.checkableItem, className)}
        {...props}
      >
        <Menu.ItemIndicator className={menuClasses.indicator}>
          <span className="size-2 rounded-full bg-current" />
        </Menu.ItemIndicator>
        {children}
      </Menu.RadioItem>
    ),

    Label: ({ inset, className, ...props }: ComponentProps<typeof Menu.Label> & Inset) => (
      <Menu.Label
        data-slot={`${family}-label`}
        data-inset={inset || undefined}
        className={cn(menuClasses.label, className)}
        {...props}
      />
    ),

    SubTrigger: ({ inset, className, children, ...props }: ComponentProps<typeof Menu.SubTrigger> & Inset) => (
      <Menu.SubTrigger
        data-slot={`${family}-sub-trigger`}
        data-inset={inset || undefined}
        className={cn(menuClasses.subTrigger, className)}
        {...props}
      >
        {children}
        <ChevronRight className="ml-auto" />
      </Menu.SubTrigger>
    ),
  };
}
