/*
 * Builds one set of menu parts from whichever unstyled primitives it is given, so that dropdown
 * and context menus share their look. The shared rows come from `createMenuRows`; groups, submenu
 * content, checkable items and labels are added here. `family` is the prefix of the `data-slot`
 * names set here, which keeps the two kinds of menu distinguishable.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { menuClasses, type MenuItemLook } from '@zorva-agent/ui/ui/menu-classes.ts';
import { createMenuRows, type MenuPrimitives } from '@zorva-agent/ui/ui/menu-parts.tsx';
import { Check } from 'lucide-react';
import type { ComponentProps } from 'react';
import { styled } from './styled.tsx';

/**
 * Creates the styled parts that are the same in dropdown menus and context menus. `Menu` contains the library's
 * unstyled parts for one of the two.
 */
export function createMenuParts(Menu: MenuPrimitives, family: string) {
  // The rows are spread first, so a part below replaces a row of the same name.
  return {
    ...createMenuRows(Menu, family),
    Group: styled(Menu.Group, `${family}-group`),
    RadioGroup: styled(Menu.RadioGroup, `${family}-radio-group`),
    SubContent: styled(Menu.SubContent, `${family}-sub-content`, menuClasses.subContent),

    // `className` is taken out of the props, because the spread after it would otherwise replace
    // the merged classes.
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

    // A false `inset` becomes undefined, so the attribute is left out instead of being present as
    // "false".
    Label: ({ inset, className, ...props }: ComponentProps<typeof Menu.Label> & Pick<MenuItemLook, 'inset'>) => (
      <Menu.Label
        data-slot={`${family}-label`}
        data-inset={inset || undefined}
        className={cn(menuClasses.label, className)}
        {...props}
      />
    ),
  };
}
